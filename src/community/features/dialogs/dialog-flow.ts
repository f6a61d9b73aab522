import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/chat/timeline/fold/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { placedKey } from '../shared-place.ts';
import { messageChannelId, placedKeyOf } from '../topics/topic-moves.ts';
import { byTime, dialogActivity } from './dialog-activity.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { dialogRefs } from './load-dialog.ts';

/**
 * A dialog as one conversation: its messages and everything that was answered to them. What was added later stands where
 * it was added, and no answer above its question.
 */
export function dialogFlow(
  dialog: Pick<FoldedDialog, 'anchor' | 'messages'>,
  known: readonly TimelineMessage[],
): readonly TimelineMessage[] {
  const added = new Map(dialogRefs(dialog).map(({ added: secs = 0, id, source }) => [placedKey(source, id), secs]));
  const chosen = known.filter((message) => added.has(placedKeyOf(message)));
  const answers = dialogActivity(dialog, known).visibleMessages;
  const all = new Map([...chosen, ...answers].map((message) => [placedKeyOf(message), message]));
  const times = new Map<string, number>();
  for (const [key, message] of [...all].toSorted(([, a], [, b]) => byTime(a, b))) {
    const { created_at, kind, tags } = message;
    const question = kind === COMMENT_KIND ? placedKey(messageChannelId(message) ?? '', tagValue(tags, 'e') ?? '') : '';
    times.set(key, Math.max(created_at, added.get(key) ?? 0, times.get(question) ?? 0));
  }
  const timeOf = (message: TimelineMessage) => times.get(placedKeyOf(message)) ?? 0;
  return [...all.values()].sort((a, b) => timeOf(a) - timeOf(b) || byTime(a, b));
}
