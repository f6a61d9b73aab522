import { useSyncExternalStore } from 'react';
import { deviceMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';

/** The beginning of the device's day in unix seconds. What is drawn with it changes at midnight. */
export const useToday = (): number => useSyncExternalStore(watchMidnight, startOfToday);

const startOfToday = (): number => new Date(deviceMs()).setHours(0, 0, 0, 0) / 1000;

function watchMidnight(onDay: () => void): Release {
  let timer: ReturnType<typeof setTimeout>;
  const arm = () => {
    const now = deviceMs();
    timer = setTimeout(
      () => {
        onDay();
        arm();
      },
      new Date(now).setHours(24, 0, 0, 0) - now,
    );
  };
  arm();
  return () => clearTimeout(timer);
}
