import { useEffect, useEffectEvent, useState } from 'react';
import { every } from '#src/core/clock.ts';

/**
 * Calls `read` now and every second while `isOn` is set, and returns its latest result. After a failure the last result
 * stays.
 */
export function useEachSecond<Value>(
  isOn: boolean,
  read: () => Promise<Value | undefined>,
  failed: string,
): Value | undefined {
  const [value, setValue] = useState<Value>();
  const poll = useEffectEvent(async (isWanted: () => boolean) => {
    try {
      const found = await read();
      if (isWanted()) setValue(found);
    } catch (error) {
      console.warn(failed, error);
    }
  });
  useEffect(() => {
    if (!isOn) return undefined;
    let isCancelled = false;
    const pollNow = () => void poll(() => !isCancelled);
    pollNow();
    const stop = every(1_000, pollNow);
    return () => {
      isCancelled = true;
      stop();
    };
  }, [isOn]);
  return isOn ? value : undefined;
}
