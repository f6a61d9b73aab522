import { compareTexts } from '#src/core/compare-texts.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { commentRootEventId, quotedEventIdOf } from '#src/chat/timeline/fold/message-references.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { channelMessageKey } from '../shared-place.ts';
import { channelMessageKeyOf, messageChannelId } from '../topics/topic-moves.ts';
import { byTime, dialogActivity, sentMsOf } from './dialog-activity.ts';
import type { DialogMessageRef } from './dialog-entries.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { dialogRefs } from './load-dialog.ts';

interface Position {
  /** When the message was added to the dialog, in milliseconds. */
  readonly addedMs: number;
  readonly sentMs: number;
  /** The number of messages above it in its chain of replies. */
  readonly depth: number;
}

/** A thread other than the one in which the dialog continues, with messages of the dialog in it. */
export interface DialogBranch {
  readonly source: ChannelId;
  readonly rootId: string;
  /** Replies to those messages, oldest first. They weren't added to the dialog themselves. */
  readonly replies: readonly TimelineMessage[];
}

export interface DialogFlow {
  readonly messages: readonly TimelineMessage[];
  /** Keyed by the ids of the replies. */
  readonly branches: ReadonlyMap<string, DialogBranch>;
}

/**
 * Puts a dialog into reading order: its messages, the branches below them, and the thread in which it continues.
 * Messages that were added later appear at the time at which they were added.
 */
export function dialogFlow(
  dialog: Pick<FoldedDialog, 'anchors' | 'messages'>,
  known: readonly TimelineMessage[],
  goesOnIn: DialogMessageRef | undefined,
): DialogFlow {
  const added = new Map(
    dialogRefs(dialog).map(({ added: secs = 0, id, source }) => [channelMessageKey(source, id), secs]),
  );
  const inOrder = inReadingOrder(
    [
      ...known.filter((message) => added.has(channelMessageKeyOf(message))),
      ...dialogActivity(dialog, known).visibleMessages,
    ],
    added,
  );
  const mainKey = goesOnIn && channelMessageKey(goesOnIn.source, goesOnIn.id);
  const isMain = (message: TimelineMessage) => threadKeyOf(message) === mainKey;
  const isBranched = (message: TimelineMessage) => !isMain(message) && !added.has(channelMessageKeyOf(message));
  const listed = inOrder.filter((message) => !isBranched(message));
  const start = listed.findIndex(isMain);
  const beginning = start < 0 ? listed.length : start;

  /** For each thread, the number of messages up to the last one that belongs to it. */
  const endOf = new Map(listed.map((message, at) => [threadKeyOf(message), at + 1]));
  const branches = new Map<string, DialogBranch>();
  /** Keyed by the number of messages above them. */
  const repliesAfter = new Map<number, TimelineMessage[]>();
  for (const [key, replies] of groupBy(inOrder.filter(isBranched), threadKeyOf)) {
    const branch = { source: messageChannelId(replies[0]!)!, rootId: threadRootOf(replies[0]!), replies };
    const above = Math.max(beginning, endOf.get(key) ?? 0);
    for (const reply of replies) {
      branches.set(reply.id, branch);
      appendTo(repliesAfter, above, reply);
    }
  }
  const messages = Array.from({ length: listed.length + 1 }, (_, at) => [
    ...(repliesAfter.get(at) ?? []),
    ...listed.slice(at, at + 1),
  ]);
  return { messages: messages.flat(), branches };
}

/** The first message of the thread that contains the message, or the message itself if it isn't in a thread. */
export const threadRootOf = (message: TimelineMessage): string => commentRootEventId(message) ?? message.id;

const threadKeyOf = (message: TimelineMessage): string =>
  channelMessageKey(messageChannelId(message) ?? '', threadRootOf(message));

/** Sorts by when messages were added to the dialog. As in channels, no reply appears above what it answers. */
function inReadingOrder(
  messages: readonly TimelineMessage[],
  added: ReadonlyMap<string, number>,
): readonly TimelineMessage[] {
  const all = new Map(messages.map((message) => [channelMessageKeyOf(message), message]));
  const positions = new Map<TimelineMessage, Position>();
  for (const message of [...all.values()].sort(byTime)) {
    // Usually the answered message already has a position. Because clocks differ, it can also be dated later.
    const chain: TimelineMessage[] = [];
    for (let at: TimelineMessage | undefined = message; at && !positions.has(at); at = all.get(questionKey(at))) {
      const sentMs = sentMsOf(at);
      positions.set(at, {
        addedMs: Math.max(sentMs, (added.get(channelMessageKeyOf(at)) ?? 0) * 1000),
        sentMs,
        depth: 0,
      });
      chain.push(at);
    }
    for (const answer of chain.reverse()) {
      const above = positions.get(all.get(questionKey(answer)) ?? answer)!;
      const position = positions.get(answer)!;
      if (above === position) continue;
      positions.set(answer, {
        addedMs: Math.max(position.addedMs, above.addedMs),
        sentMs: Math.max(position.sentMs, above.sentMs),
        depth: above.depth + 1,
      });
    }
  }
  return [...all.values()].sort((a, b) => {
    const [ofA, ofB] = [positions.get(a)!, positions.get(b)!];
    return ofA.addedMs - ofB.addedMs || ofA.sentMs - ofB.sentMs || ofA.depth - ofB.depth || compareTexts(a.id, b.id);
  });
}

function questionKey(message: TimelineMessage): string {
  const id = message.kind === COMMENT_KIND ? tagValue(message.tags, 'e') : quotedEventIdOf(message);
  return channelMessageKey(messageChannelId(message) ?? '', id ?? '');
}
