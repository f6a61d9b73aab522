import { useEffect, useEffectEvent } from 'react';
import { retryPendingJoins } from './settle-join.ts';
import { useJoinAccess } from './use-create-and-join.ts';

/** Retries the pending joins of earlier visits, once per visit, because each attempt may prompt the signer. */
export function PendingJoinRetry(): null {
  const access = useJoinAccess();
  const viewer = access.user?.signer.nip44 && access.user.pubkey;
  const retry = useEffectEvent((isWanted: () => boolean) => void retryPendingJoins(access, isWanted));
  useEffect(() => {
    if (!viewer) return undefined;
    let isMounted = true;
    retry(() => isMounted);
    return () => {
      isMounted = false;
    };
  }, [viewer]);
  return null;
}
