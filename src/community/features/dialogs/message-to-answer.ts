import { parsePubkey } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { threadRootOf } from './dialog-flow.ts';
import type { DialogAnchor } from './fold-dialogs.ts';

/**
 * Chooses the thread in which a dialog continues: the one in which most members have written, or the earliest of
 * several.
 */
export function threadToGoOnIn(
  anchors: readonly DialogAnchor[],
  messages: readonly TimelineMessage[],
): DialogAnchor | undefined {
  const writers = new Map<string, Set<string>>(anchors.map(({ id }) => [id, new Set()]));
  for (const message of messages) writers.get(threadRootOf(message))?.add(message.pubkey);
  return anchors.toSorted((a, b) => writers.get(b.id)!.size - writers.get(a.id)!.size)[0];
}

/** The first message of a thread. If the message is gone, its author is taken from the replies. */
export function firstMessageOf(
  { author, id, source }: DialogAnchor,
  messages: readonly TimelineMessage[],
): TimelineMessage {
  const known = messages.find((message) => message.id === id);
  if (known) return known;
  const answers = messages.filter((message) => commentRootEventId(message) === id);
  const [named = author] = answers.flatMap(({ tags }) => parsePubkey(tagValue(tags, 'P')) ?? []);
  return {
    id,
    pubkey: named,
    kind: CHAT_MESSAGE_KIND,
    created_at: 0,
    content: '',
    tags: [['channel', source]],
  };
}
