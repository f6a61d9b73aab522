import { useEffect, useEffectEvent } from 'react';
import { nowMs, onClockCorrected } from './clock.ts';

/** Timers pause while the device sleeps, so none of them may be long. */
const MAX_DELAY_MS = 60_000;

/** Calls `wake` when the time has come, and when relay time is corrected. */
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
