import { ArrowLeft } from 'lucide-react';
import { useId, useRef } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { composerKeyOf } from '#src/chat/composer/draft/composer-drafts.ts';
import { useComposerDraft } from '#src/chat/composer/draft/use-composer-draft.ts';
import type { ConversationWriting } from '#src/chat/conversation/types.ts';
import type { TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { FORUM_TITLE_MAX_BYTES, forumTitleBytes } from '#src/community/admin/forum/forum-titles.ts';
import { useBackCloses } from '#src/community/view/use-back-closes.ts';
import { FORUM_TEXTS } from './forum-texts.ts';
import { PostComposer } from './post-composer.tsx';

const MESSAGES = messageDescriptorMap({
  heading: { id: 'newPostPane.heading', defaultMessage: 'New post in #{channel}' },
  title: { id: 'newPostPane.titlePlaceholder', defaultMessage: 'Title' },
  titleLabel: { id: 'newPostPane.titleLabel', defaultMessage: 'Post title' },
  remaining: { id: 'newPostPane.remaining', defaultMessage: '{count} left' },
  submit: { id: 'newPostPane.submit', defaultMessage: 'Post' },
  body: { id: 'newPostPane.bodyPlaceholder', defaultMessage: 'Write your post' },
  titleRequired: { id: 'newPostPane.titleRequired', defaultMessage: 'Give your post a title first.' },
  titleTooLong: { id: 'newPostPane.titleTooLong', defaultMessage: 'Titles are limited to {max} bytes.' },
});
const COUNT_FROM_BYTES = 40;

export interface NewPostPaneProps {
  readonly channelName: string;
  readonly writing: ConversationWriting;
  readonly transport: TimelineTransport;
  /** Rejects with a message for the user. */
  readonly onSubmit: (title: string, content: string, tags: string[][]) => Promise<void>;
  /** Called after the post was sent, or when the user cancels. */
  readonly onClose: () => void;
}

/** Writes a post. Keeps title and text as drafts until it is sent. */
export function NewPostPane({ channelName, onClose, onSubmit, transport, writing }: NewPostPaneProps) {
  const { formatMessage } = useAppIntl();
  const title = useComposerDraft(composerKeyOf(writing.relayUrl, writing.groupId, `title:${writing.groupId}`));
  const headingId = useId();
  const pane = useRef<HTMLElement>(null);
  const left = FORUM_TITLE_MAX_BYTES - forumTitleBytes(title.text);
  useBackCloses(onClose);
  const refusal = () => {
    if (!title.text.trim()) return formatMessage(MESSAGES.titleRequired);
    return left < 0 ? formatMessage(MESSAGES.titleTooLong, { max: FORUM_TITLE_MAX_BYTES }) : undefined;
  };
  const send = async (content: string, tags: string[][]) => {
    const written = title.text;
    try {
      await onSubmit(written, content, tags);
      title.clear(written);
      title.forget(written);
    } catch (error) {
      title.giveBack(written);
      throw error;
    }
  };
  return (
    <ScrollArea ref={pane} aria-labelledby={headingId} className="min-h-0 flex-1 py-3">
      <div className="max-w-3xl">
        <Button variant="ghost" icon={<ArrowLeft />} onClick={onClose} className="ms-0.5 swipes:-ms-0.5">
          {formatMessage(FORUM_TEXTS.allPosts)}
        </Button>
        <h2 id={headingId} className="caps px-4 pt-3 pb-2 swipes:px-3">
          {formatMessage(MESSAGES.heading, { channel: channelName })}
        </h2>
        <div className="flex items-center gap-3 px-4 pb-3 swipes:px-2">
          <Input
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- whoever has asked for a new post is about to name it
            autoFocus
            value={title.text}
            placeholder={formatMessage(MESSAGES.title)}
            aria-label={formatMessage(MESSAGES.titleLabel)}
            aria-invalid={left < 0}
            enterKeyHint="next"
            onChange={({ currentTarget }) => title.setText(currentTarget.value)}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
              event.preventDefault();
              pane.current?.querySelector('textarea')?.focus();
            }}
          />
          {left < COUNT_FROM_BYTES && (
            <span role="status" className="num flex-none text-sm text-muted-foreground">
              {formatMessage(MESSAGES.remaining, { count: left })}
            </span>
          )}
        </div>
        <PostComposer
          {...{ transport, writing }}
          draftScope={`post:${writing.groupId}`}
          placeholder={formatMessage(MESSAGES.body)}
          submitLabel={formatMessage(MESSAGES.submit)}
          hasLines
          canSend={refusal}
          send={send}
          onSent={onClose}
          onCancel={onClose}
        />
      </div>
    </ScrollArea>
  );
}
