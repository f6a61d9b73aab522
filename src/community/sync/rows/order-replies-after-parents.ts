import { compareTexts } from '#src/core/compare-texts.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import { quotedEventIdOf } from '#src/chat/timeline/fold/message-references.ts';
import type { ChatRow } from './types.ts';

interface Place {
  readonly ms: number;
  /** Number of messages above it in its chain of replies. */
  readonly depth: number;
}

/**
 * Sorts by time, but never puts a reply above the message that it quotes, because its author's clock may have been
 * slow.
 */
export function orderRepliesAfterParents(rows: readonly ChatRow[]): readonly ChatRow[] {
  const answering = rows.filter((row) => quotedIdOf(row) !== undefined);
  const quotedIds = new Set(answering.map(quotedIdOf));
  const quoted = new Map<string | undefined, ChatRow>(
    quotedIds.size === 0 ? [] : rows.filter(({ rumorId }) => quotedIds.has(rumorId)).map((row) => [row.rumorId, row]),
  );
  if (quoted.size === 0) return rows;

  const answers = new Map<ChatRow, Place>();
  const placeOf = (row: ChatRow): Place => answers.get(row) ?? { ms: row.ms, depth: 0 };
  for (const row of answering) {
    // Goes up to the first message with a known position, then down again. A loop, because chains can have thousands of
    // replies.
    const chain: { readonly answer: ChatRow; readonly parent: ChatRow }[] = [];
    for (let answer = row; !answers.has(answer);) {
      const parent = quoted.get(quotedIdOf(answer));
      if (!parent) break;
      answers.set(answer, placeOf(answer)); // ends the loop if the chain is circular
      chain.push({ answer, parent });
      answer = parent;
    }
    for (const { answer, parent } of chain.reverse()) {
      const { ms, depth } = placeOf(parent);
      if (parent !== answer) answers.set(answer, { ms: Math.max(answer.ms, ms), depth: depth + 1 });
    }
  }
  return rows.toSorted((a, b) => {
    const [placeA, placeB] = [placeOf(a), placeOf(b)];
    return placeA.ms - placeB.ms || placeA.depth - placeB.depth || compareTexts(a.rumorId, b.rumorId);
  });
}

const quotedIdOf = rememberPerRow((row: ChatRow) =>
  row.kind === CHAT_MESSAGE_KIND ? quotedEventIdOf(row) : undefined,
);
