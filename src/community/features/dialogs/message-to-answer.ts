import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { DialogAnchor } from './fold-dialogs.ts';

/**
 * What new messages in a dialog answer: the first message of the thread in which most members have written, of equals the
 * earliest. It can be gone, and its thread still goes on.
 */
export function messageToAnswer(
  anchors: readonly DialogAnchor[],
  messages: readonly TimelineMessage[],
): TimelineMessage | undefined {
  const writersIn = ({ id }: DialogAnchor) =>
    new Set(messages.filter((one) => one.id === id || commentRootEventId(one) === id).map(({ pubkey }) => pubkey)).size;
  const [busiest] = anchors
    .map((anchor) => ({ anchor, writers: writersIn(anchor) }))
    .sort((a, b) => b.writers - a.writers);
  if (!busiest) return undefined;
  const { author, id, source } = busiest.anchor;
  return (
    messages.find((message) => message.id === id) ?? {
      id,
      pubkey: author,
      kind: CHAT_MESSAGE_KIND,
      created_at: 0,
      content: '',
      tags: [['channel', source]],
    }
  );
}
