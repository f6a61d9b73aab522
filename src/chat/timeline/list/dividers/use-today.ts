import { useSyncExternalStore } from 'react';
import { nowMs, onClockCorrected } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

/** Timers stand still while the device sleeps, so none waits until midnight. */
const MAX_DELAY_MS = 60_000;

/** One timer for every row that shows a day. */
const midnight = new Listeners();
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * The beginning of the day where the device is, in unix seconds. What is drawn with it changes at midnight, and with the
 * language, since days are words.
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
