import { useEffect, useEffectEvent } from 'react';
import { nowMs } from '#src/core/clock.ts';

/** Timers can't wait longer. */
const MAX_DELAY_MS = 2_147_483_647;

/** Calls back once the time has come. */
export function useWakeAt(ms: number | undefined, wake: () => void): void {
  const onTime = useEffectEvent(wake);
  useEffect(() => {
    if (ms === undefined) return undefined;
    let timer: ReturnType<typeof setTimeout>;
    const wait = () => {
      const delayMs = Math.max(0, ms - nowMs()) + 1;
      timer = setTimeout(() => (delayMs > MAX_DELAY_MS ? wait() : onTime()), Math.min(delayMs, MAX_DELAY_MS));
    };
    wait();
    return () => clearTimeout(timer);
  }, [ms]);
}
