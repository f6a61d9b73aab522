import { compareTexts } from '#src/core/compare-texts.ts';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { quotedEventIdOf } from '#src/chat/timeline/fold/message-references.ts';
import { tagValue } from '#src/chat/timeline/fold/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { placedKey } from '../shared-place.ts';
import { messageChannelId, placedKeyOf } from '../topics/topic-moves.ts';
import { byTime, dialogActivity, sentMsOf } from './dialog-activity.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { dialogRefs } from './load-dialog.ts';

interface Position {
  /** In milliseconds, like the next. When it came into the dialog. */
  readonly addedMs: number;
  readonly sentMs: number;
  /** How many messages it answers, one below the other. */
  readonly depth: number;
}

/**
 * A dialog as one conversation: its messages and everything that was answered to them. What was added later stands where
 * it was added, and no answer above its question, as in channels.
 */
export function dialogFlow(
  dialog: Pick<FoldedDialog, 'anchors' | 'messages'>,
  known: readonly TimelineMessage[],
): readonly TimelineMessage[] {
  const added = new Map(dialogRefs(dialog).map(({ added: secs = 0, id, source }) => [placedKey(source, id), secs]));
  const chosen = known.filter((message) => added.has(placedKeyOf(message)));
  const answers = dialogActivity(dialog, known).visibleMessages;
  const all = new Map([...chosen, ...answers].map((message) => [placedKeyOf(message), message]));
  const positions = new Map<TimelineMessage, Position>();
  for (const message of [...all.values()].sort(byTime)) {
    // Mostly the question has its position already. Clocks differ, so it can also come later.
    const chain: TimelineMessage[] = [];
    for (let at: TimelineMessage | undefined = message; at && !positions.has(at); at = all.get(questionKey(at))) {
      const sentMs = sentMsOf(at);
      positions.set(at, { addedMs: Math.max(sentMs, (added.get(placedKeyOf(at)) ?? 0) * 1000), sentMs, depth: 0 });
      chain.push(at);
    }
    for (const answer of chain.reverse()) {
      const above = positions.get(all.get(questionKey(answer)) ?? answer)!;
      const own = positions.get(answer)!;
      if (above === own) continue;
      positions.set(answer, {
        addedMs: Math.max(own.addedMs, above.addedMs),
        sentMs: Math.max(own.sentMs, above.sentMs),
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
  return placedKey(messageChannelId(message) ?? '', id ?? '');
}
