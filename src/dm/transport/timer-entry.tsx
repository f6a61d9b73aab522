import { DisappearingTimerNotice } from '#src/chat/conversation/timer-notice.tsx';
import type { DrawnEntry } from '#src/chat/timeline/entries/types.ts';
import { disappearTimerOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import { arrivalTimeOf } from '../protocol/rumor.ts';
import type { Dm17RumorRow } from '../types.ts';

/** Somebody has changed how long messages stay; nothing for a notice that doesn't say how long. */
export const timerEntryOf = rememberPerRow((change: Dm17RumorRow): DrawnEntry | undefined => {
  const { author, rumorId } = change;
  const seconds = disappearTimerOf(change);
  if (seconds === undefined) return undefined;
  return {
    id: `dm-timer:${rumorId}`,
    createdAt: arrivalTimeOf(change),
    author,
    draw: () => <DisappearingTimerNotice author={author} seconds={seconds} />,
  };
});
