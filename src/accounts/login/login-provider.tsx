import { useEffect, useState, useSyncExternalStore, type ReactNode } from 'react';
import { sleep } from '#src/core/clock.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { areLoginsRead, loadLogins, subscribeLogins } from './logins.ts';
import { watchLogins } from './watch-logins.ts';

const LOCKED = {
  id: 'loginProvider.locked',
  defaultMessage: 'This phone does not give out your login yet. Unlock it to go on.',
};

const RETRY_MS = 1_000;

export interface LoginProviderProps {
  /** Shown while a phone reads its secure storage. */
  readonly fallback?: ReactNode;
  readonly children: ReactNode;
}

/** Renders its children once the signed-in accounts are known: immediately in browsers, after a moment on phones. */
export function LoginProvider({ fallback, children }: LoginProviderProps) {
  const { formatMessage } = useAppIntl();
  const isRead = useSyncExternalStore(subscribeLogins, areLoginsRead);
  const [isLocked, setIsLocked] = useState(false);
  useEffect(() => {
    if (isRead) return watchLogins();
    const mounted = new AbortController();
    void loadUntilRead(mounted.signal, () => setIsLocked(true));
    return () => mounted.abort();
  }, [isRead]);

  if (isRead) return children;
  return (
    <>
      {fallback}
      {isLocked && (
        <output className="fixed inset-x-4 bottom-12 text-center text-muted-foreground">{formatMessage(LOCKED)}</output>
      )}
    </>
  );
}

async function loadUntilRead(signal: AbortSignal, onFailure: () => void): Promise<void> {
  while (!signal.aborted) {
    try {
      await loadLogins();
      return;
    } catch {
      if (!signal.aborted) onFailure();
      await sleep(RETRY_MS, signal);
    }
  }
}
