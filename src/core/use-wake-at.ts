import { useEffect, useEffectEvent } from 'react';
import { nowMs, onClockCorrected } from './clock.ts';

/** Timers stand still while the device sleeps, so none waits for long. */
const MAX_DELAY_MS = 60_000;

/** Calls back once the time has come, and when the time turns out to be another. */
export function useWakeAt(ms: number | undefined, wake: () => void): void {
  const onTime = useEffectEvent(wake);
  useEffect(() => onClockCorrected(() => onTime()), []);
  useEffect(() => {
    if (ms === undefined) return undefined;
    let timer: ReturnType<typeof setTimeout>;
    const wait = () => {
      const delayMs = Math.max(0, ms - nowMs()) + 1;
      timer = setTimeout(() => (delayMs > MAX_DELAY_MS ? wait() : onTime()), Math.min(delayMs, MAX_DELAY_MS));
    };
    wait();
    const stopListening = onClockCorrected(() => {
      clearTimeout(timer);
      wait();
    });
    return () => {
      clearTimeout(timer);
      stopListening();
    };
  }, [ms]);
}
