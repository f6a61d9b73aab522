import { Suspense } from 'react';
import type { ChatComposerProps } from '#src/chat/composer/chat-composer.tsx';
import { ChatComposer } from '#src/chat/conversation/conversation-composer.tsx';
import type { ConversationWriting } from '#src/chat/conversation/types.ts';
import type { TimelineTransport } from '#src/chat/timeline/fold/types.ts';

/** By then a phone's on-screen keyboard has opened. */
const REVEAL_MS = 200;

export interface PostComposerProps extends Pick<
  ChatComposerProps,
  'canSend' | 'draftScope' | 'hasLines' | 'onCancelReply' | 'onEditLast' | 'onSent' | 'placeholder' | 'replyTo'
> {
  /** The channel's settings for writing. */
  readonly writing: ConversationWriting;
  readonly transport: TimelineTransport;
  readonly send: ChatComposerProps['sendOverride'];
  readonly submitLabel: string;
  readonly onCancel: () => void;
  /** Whether the composer gets the focus, because the user has asked for it. */
  readonly takesFocus?: boolean;
}

/** The composer for posts and comments. Cancelling keeps the text as a draft. */
export function PostComposer(props: PostComposerProps) {
  const { onCancel, send, takesFocus = false, transport, writing, ...composing } = props;
  const { attachments, bots, groupId, mentionPubkeys, offers, relayUrl } = writing;
  return (
    <Suspense fallback={<div className="composer-box h-44" />}>
      <div ref={takesFocus ? beginWriting : undefined}>
        <ChatComposer
          {...{ attachments, bots, groupId, mentionPubkeys, offers, relayUrl }}
          {...composing}
          sealed={transport.isRumor}
          canMentionEveryone={transport.canMentionEveryone}
          mentionRoles={transport.mentionRoles}
          canSend={() => props.canSend?.() ?? writing.canSend?.() ?? transport.canSend?.()}
          sendOverride={send}
          onLeave={onCancel}
          onCancel={onCancel}
        />
      </div>
    </Suspense>
  );
}

function beginWriting(box: HTMLElement | null): (() => void) | undefined {
  if (!box) return undefined;
  box.querySelector('textarea')?.focus({ preventScroll: true });
  const timer = setTimeout(() => box.scrollIntoView({ block: 'nearest' }), REVEAL_MS);
  return () => clearTimeout(timer);
}
