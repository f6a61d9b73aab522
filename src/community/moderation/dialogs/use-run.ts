import { useEffect, useState } from 'react';
import { reasonOr } from '#src/core/reason-of.ts';

const STUCK_AFTER_MS = 30_000;

/** An action that a dialog starts: whether it runs, whether it takes too long, and why it failed. */
export function useRun(fallback: string) {
  const [isRunning, setRunning] = useState(false);
  const [isStuck, setStuck] = useState(false);
  const [error, setError] = useState<string>();
  useEffect(() => {
    if (!isRunning) return undefined;
    const timer = setTimeout(setStuck, STUCK_AFTER_MS, true);
    return () => {
      clearTimeout(timer);
      setStuck(false);
    };
  }, [isRunning]);

  /** Tells why it failed, or nothing. */
  const run = async (action: () => Promise<void>): Promise<string | undefined> => {
    setError(undefined);
    setRunning(true);
    try {
      await action();
      return undefined;
    } catch (cause) {
      const message = reasonOr(cause, fallback);
      setError(message);
      return message;
    } finally {
      setRunning(false);
    }
  };
  return { error, isRunning, isStuck, run };
}
