// How messages look in a dialog, which combines messages of many channels and threads.
import { CornerDownRight } from 'lucide-react';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { MessageExtras } from '#src/chat/conversation/types.ts';
import { commentRootEventId, replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { channelMessageKey } from '../shared-place.ts';
import { channelMessageKeyOf, messageChannelId } from '../topics/topic-moves.ts';
import { useTopics } from '../topics/use-topics.ts';
import { DIALOG_TEXTS } from './dialog-texts.ts';
import type { FoldedDialog } from './fold-dialogs.ts';

const marked = new WeakMap<TimelineMessage, TimelineMessage>();

/**
 * In a thread, replies appear below the message that they answer. In a dialog, each reply has to show that message,
 * unless it is `obviousId`.
 */
export function withAnswered(message: TimelineMessage, obviousId: string | undefined): TimelineMessage {
  const parentId = message.kind === COMMENT_KIND ? tagValue(message.tags, 'e') : undefined;
  if (!parentId || parentId === obviousId || replyParentIdOf(message)) return message;
  const known = marked.get(message) ?? { ...message, tags: [...message.tags, ['e', parentId, '', 'reply']] };
  marked.set(message, known);
  return known;
}

/** Returns the same object for a message while the dialog is unchanged, so that its row doesn't render again. */
export function dialogMessageExtras(
  communityId: string,
  { anchors, messages }: Pick<FoldedDialog, 'anchors' | 'messages'>,
): (message: TimelineMessage) => MessageExtras {
  const chosen = new Set(messages.map(({ id, source }) => channelMessageKey(source, id)));
  const threads = new Set<string | undefined>(anchors.map(({ id }) => id));
  const known = new WeakMap<TimelineMessage, MessageExtras>();
  return (message) => {
    const threadRoot = commentRootEventId(message);
    const goesOnHere = threads.has(message.id) || threads.has(threadRoot);
    const extras = known.get(message) ?? {
      // Links to the message lead to its channel, where all members find it.
      permalink: { kind: 'tavrine', communityId, channelId: messageChannelId(message), threadRoot },
      ...(chosen.has(channelMessageKeyOf(message)) && !goesOnHere && { heading: <Source message={message} /> }),
    };
    known.set(message, extras);
    return extras;
  };
}

/** A link to where the message was written. */
function Source({ message }: { readonly message: TimelineMessage }) {
  const { formatMessage } = useAppIntl();
  const { openMessage } = useCommunityPage();
  const { nameOf } = useTopics();
  const channelId = messageChannelId(message);
  if (!channelId) return null;
  return (
    <button
      type="button"
      data-tip={formatMessage(DIALOG_TEXTS.openSource)}
      onClick={() => openMessage(channelId, message)}
      className="flex max-w-full items-center gap-1 text-xs text-muted-foreground hover:text-foreground hover:underline touch:min-h-8"
    >
      <CornerDownRight aria-hidden className="size-3" />
      <span className="truncate">{nameOf(channelId)}</span>
    </button>
  );
}
