import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { DialogAnchor } from './fold-dialogs.ts';

/** Where a dialog goes on: in the thread in which most members have written, of equals the earliest. */
export function threadToGoOnIn(
  anchors: readonly DialogAnchor[],
  messages: readonly TimelineMessage[],
): DialogAnchor | undefined {
  const writersIn = ({ id }: DialogAnchor) =>
    new Set(messages.filter((one) => one.id === id || commentRootEventId(one) === id).map(({ pubkey }) => pubkey)).size;
  const [busiest] = anchors
    .map((anchor) => ({ anchor, writers: writersIn(anchor) }))
    .sort((a, b) => b.writers - a.writers);
  return busiest?.anchor;
}

/** The first message of a thread, which can be gone while the thread still goes on. */
export const firstMessageOf = (
  { author, id, source }: DialogAnchor,
  messages: readonly TimelineMessage[],
): TimelineMessage =>
  messages.find((message) => message.id === id) ?? {
    id,
    pubkey: author,
    kind: CHAT_MESSAGE_KIND,
    created_at: 0,
    content: '',
    tags: [['channel', source]],
  };
