// How messages look in a dialog, where those of many channels and threads stand together.
import { CornerDownRight } from 'lucide-react';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { MessageLook } from '#src/chat/conversation/types.ts';
import { commentRootEventId, replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import { tagValue } from '#src/chat/timeline/fold/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { placedKey } from '../shared-place.ts';
import { messageChannelId, placedKeyOf } from '../topics/topic-moves.ts';
import { useTopics } from '../topics/use-topics.ts';
import { DIALOG_TEXTS } from './dialog-texts.ts';
import type { FoldedDialog } from './fold-dialogs.ts';

const marked = new WeakMap<TimelineMessage, TimelineMessage>();

/** In a thread an answer stands below what it answers. Here it has to say so, unless that is `obviousId`. */
export function withAnswered(message: TimelineMessage, obviousId: string | undefined): TimelineMessage {
  const parentId = message.kind === COMMENT_KIND ? tagValue(message.tags, 'e') : undefined;
  if (!parentId || parentId === obviousId || replyParentIdOf(message)) return message;
  const known = marked.get(message) ?? { ...message, tags: [...message.tags, ['e', parentId, '', 'reply']] };
  marked.set(message, known);
  return known;
}

/** The same for a message as long as the dialog is the same, so that its row stays as it is. */
export function lookInDialog(
  communityId: string,
  { anchors, messages }: Pick<FoldedDialog, 'anchors' | 'messages'>,
): (message: TimelineMessage) => MessageLook {
  const chosen = new Set(messages.map(({ id, source }) => placedKey(source, id)));
  const threads = new Set<string | undefined>(anchors.map(({ id }) => id));
  const known = new WeakMap<TimelineMessage, MessageLook>();
  return (message) => {
    const threadRoot = commentRootEventId(message);
    const goesOnHere = threads.has(message.id) || threads.has(threadRoot);
    const look = known.get(message) ?? {
      // Links to it lead to its channel, where everybody finds it.
      permalink: { kind: 'tavrine', communityId, channelId: messageChannelId(message), threadRoot },
      ...(chosen.has(placedKeyOf(message)) && !goesOnHere && { heading: <Source message={message} /> }),
    };
    known.set(message, look);
    return look;
  };
}

/** The way to where it was said. */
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
