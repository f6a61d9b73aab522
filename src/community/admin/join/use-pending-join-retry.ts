import { useEffect, useEffectEvent } from 'react';
import { every } from '#src/core/clock.ts';
import { retryPendingJoins } from './settle-join.ts';
import { useJoinAccess } from './use-create-and-join.ts';

const RETRY_MS = 120_000;

/** As a component, so that its code can wait for a join that is pending. */
export function PendingJoinRetry(): null {
  usePendingJoinRetry();
  return null;
}

/** Brings joins to their end that an earlier visit has begun. Mounted once, while an account is signed in. */
function usePendingJoinRetry(): void {
  const access = useJoinAccess();
  const viewer = access.user?.signer.nip44 && access.user.pubkey;
  const retry = useEffectEvent((isWanted: () => boolean) => void retryPendingJoins(access, isWanted));
  useEffect(() => {
    if (!viewer) return undefined;
    let isMounted = true;
    const pass = () => retry(() => isMounted);
    const onVisibility = () => document.visibilityState === 'visible' && pass();
    pass();
    document.addEventListener('visibilitychange', onVisibility);
    const stop = every(RETRY_MS, pass);
    return () => {
      isMounted = false;
      stop();
      document.removeEventListener('visibilitychange', onVisibility);
    };
  }, [viewer]);
}
