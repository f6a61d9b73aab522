import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { every } from '#src/core/clock.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import { takeNewerKeys } from './take-newer-keys.ts';
import { useJoinAccess } from './use-create-and-join.ts';

const CHECK_MS = 60_000;

/**
 * For somebody who came in by a link to keys that were out of date: whoever made the link may have brought it up to date since.
 * `checkNow` tells whether it has.
 */
export function useStrandedRecovery(community: Community | undefined, stranded: boolean) {
  const access = useJoinAccess();
  const inviteRef = useCommunityListEntry(community?.idHex)?.invite_ref;
  const [checking, setChecking] = useState(false);
  const isChecking = useRef(false);
  const canRecover = stranded && inviteRef !== undefined && access.user !== undefined && community !== undefined;

  const checkNow = async (): Promise<boolean> => {
    if (!canRecover || isChecking.current) return false;
    isChecking.current = true;
    setChecking(true);
    try {
      return await takeNewerKeys(access, community, inviteRef);
    } catch {
      return false; // The link leads nowhere, or no relay answered: it is tried again.
    } finally {
      isChecking.current = false;
      setChecking(false);
    }
  };
  const check = useEffectEvent(() => void checkNow());
  useEffect(() => (canRecover ? every(CHECK_MS, check) : undefined), [canRecover]);
  return { canRecover, checking, checkNow };
}
