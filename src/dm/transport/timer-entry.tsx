import { DisappearingTimerNotice } from '#src/chat/conversation/timer-notice.tsx';
import type { DrawnEntry } from '#src/chat/timeline/entries/types.ts';
import { disappearTimerOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import { arrivalTimeOf } from '../protocol/rumor.ts';
import type { Dm17RumorRow } from '../types.ts';

/** The notice that someone has changed the lifetime of messages. Undefined if the event has no valid lifetime. */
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
