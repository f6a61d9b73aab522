import { useSyncExternalStore } from 'react';
import { nowMs, onClockCorrected } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

/** Timers don't advance while the device sleeps, so this one never waits until midnight. */
const MAX_DELAY_MS = 60_000;

/** One shared timer for all rows that show a day. */
const midnight = new Listeners();
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * The start of the current day in the device's time zone, in Unix seconds. Components that use it render again at
 * midnight, and when the language changes, because days are shown as words.
 */
export function useToday(): number {
  useAppIntl();
  return useSyncExternalStore(subscribeMidnight, startOfToday);
}

const startOfToday = (): number => new Date(nowMs()).setHours(0, 0, 0, 0) / 1000;

function subscribeMidnight(listener: () => void): Release {
  const stopListening = midnight.subscribe(listener);
  const stopWatchingClock = onClockCorrected(listener);
  timer ??= waitForMidnight();
  return () => {
    stopListening();
    stopWatchingClock();
    if (midnight.size > 0) return;
    clearTimeout(timer);
    timer = undefined;
  };
}

function waitForMidnight(): ReturnType<typeof setTimeout> {
  const now = nowMs();
  return setTimeout(
    () => {
      timer = waitForMidnight();
      midnight.notify();
    },
    Math.min(new Date(now).setHours(24, 0, 0, 0) - now, MAX_DELAY_MS),
  );
}
