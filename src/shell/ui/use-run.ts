import { useEffect, useState } from 'react';
import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { toastFailure } from './toasts/toast.ts';
import { useIsMounted } from './use-is-mounted.ts';

const STUCK_AFTER_MS = 30_000;

/** The text shown when an action is stuck, after which the dialog can be closed. */
export const STUCK = messageDescriptor({
  id: 'banMemberDialog.stuck',
  defaultMessage:
    'This is taking longer than expected. Your signer may be slow or offline. You can close this and try again; anything already sent will finish on its own.',
});

/**
 * Runs an action for a dialog, and tracks whether it is running, takes too long or has failed. If the dialog has been
 * closed, an error is shown in a toast.
 */
export function useRun(fallback: string) {
  const [isRunning, setRunning] = useState(false);
  const [isStuck, setStuck] = useState(false);
  const [error, setError] = useState<string>();
  const isOpen = useIsMounted();
  useEffect(() => {
    if (!isRunning) return undefined;
    const timer = setTimeout(setStuck, STUCK_AFTER_MS, true);
    return () => {
      clearTimeout(timer);
      setStuck(false);
    };
  }, [isRunning]);

  /** Resolves to the error message, or `undefined` on success. */
  const run = async (action: () => Promise<unknown>): Promise<string | undefined> => {
    setError(undefined);
    setRunning(true);
    try {
      await action();
      return undefined;
    } catch (cause) {
      const message = reasonOr(cause, fallback);
      setError(message);
      if (!isOpen()) toastFailure(fallback, message === fallback ? undefined : cause);
      return message;
    } finally {
      setRunning(false);
    }
  };
  return { error, isRunning, isStuck, run };
}
