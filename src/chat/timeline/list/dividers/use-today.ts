import { useSyncExternalStore } from 'react';
import { deviceMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

/** Timers stand still while the device sleeps, so none waits until midnight. */
const MAX_DELAY_MS = 60_000;

/** One timer for every row that shows a day. */
const midnight = new Listeners();
let timer: ReturnType<typeof setTimeout> | undefined;

/** The beginning of the device's day in unix seconds. What is drawn with it changes at midnight. */
export const useToday = (): number => useSyncExternalStore(subscribeMidnight, startOfToday);

const startOfToday = (): number => new Date(deviceMs()).setHours(0, 0, 0, 0) / 1000;

function subscribeMidnight(listener: () => void): Release {
  const stopListening = midnight.subscribe(listener);
  timer ??= waitForMidnight();
  return () => {
    stopListening();
    if (midnight.size > 0) return;
    clearTimeout(timer);
    timer = undefined;
  };
}

function waitForMidnight(): ReturnType<typeof setTimeout> {
  const now = deviceMs();
  return setTimeout(
    () => {
      timer = waitForMidnight();
      midnight.notify();
    },
    Math.min(new Date(now).setHours(24, 0, 0, 0) - now, MAX_DELAY_MS),
  );
}
