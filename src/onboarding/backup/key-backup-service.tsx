import { Suspense, useEffect, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import {
  readKeyBackupRemindAt,
  setKeyBackupPending,
  useKeyBackupRemindAt,
} from '#src/accounts/login/key-backup-reminder.ts';
import { registerSecretKeySaver } from '#src/accounts/login/key-backup.ts';
import { getLogins } from '#src/accounts/login/logins.ts';
import { once } from '#src/accounts/login/once.ts';
import { deviceMs } from '#src/core/clock.ts';
import { onDatabaseCreated } from '#src/core/store/new-database.ts';
import { useIsSigningUp } from '#src/shell/routes/signup-in-progress.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { saveSecretKey } from './credential-manager.ts';

const BackupKeyNudge = lazyPart('elsewhere', async () => (await import('./backup-key-nudge.tsx')).BackupKeyNudge);

/** The longest delay that timers support. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Reminds users to save a key that was created on this device. Also registers the function that saves keys. */
export function KeyBackupService() {
  useEffect(() => registerSecretKeySaver(saveSecretKey), []);
  const { user } = useCurrentUser();
  const pubkey = user?.method === 'nsec' ? user.pubkey : undefined;
  // Only once, because on a full disk the database may be created again and again.
  useEffect(() => onDatabaseCreated(once(makeBackupsDue)), []);
  const remindAt = useKeyBackupRemindAt(pubkey);
  const isSigningUp = useIsSigningUp(user?.pubkey);
  const isDue = useIsPast(remindAt);
  return (
    isDue &&
    !isSigningUp && (
      <Suspense>
        <BackupKeyNudge />
      </Suspense>
    )
  );
}

/** For when the browser has deleted the database, because the keys may be deleted next. */
function makeBackupsDue(): void {
  for (const { pubkey } of getLogins()) if (readKeyBackupRemindAt(pubkey) !== null) setKeyBackupPending(pubkey, 0);
}

/** Updates when the time has come. */
function useIsPast(timeMs: number | null): boolean {
  const [passedMs, setPassedMs] = useState<number>();
  useEffect(() => {
    if (timeMs === null) return undefined;
    let timer: ReturnType<typeof setTimeout>;
    const wait = () => {
      const leftMs = timeMs - deviceMs();
      if (leftMs <= 0) setPassedMs(timeMs);
      else timer = setTimeout(wait, Math.min(leftMs, LONGEST_TIMER_MS));
    };
    timer = setTimeout(wait);
    return () => clearTimeout(timer);
  }, [timeMs]);
  return timeMs !== null && passedMs === timeMs;
}
