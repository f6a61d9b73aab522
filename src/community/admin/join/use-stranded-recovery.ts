import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { every } from '#src/core/clock.ts';
import { InviteError } from '#src/community/protocol/invites/invite-error.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import { openDoorLink } from '../invites/open-door.ts';
import { inviteRefOf } from './invite-entry.ts';
import { takeNewerKeys } from './take-newer-keys.ts';
import { useJoinAccess } from './use-create-and-join.ts';

const CHECK_MS = 60_000;
/** Many people leave within a minute. */
const FIRST_CHECK_MS = 5_000;

/**
 * For members who joined by a link with outdated keys: its creator may have updated it, or the settings may name
 * another one. `checkNow` resolves to whether that has helped. `canRecover`: whether the member's own link may still
 * lead to newer keys.
 */
export function useStrandedRecovery(community: Community | undefined, isDeadEnd: boolean) {
  const access = useJoinAccess();
  const ownLink = useCommunityListEntry(community?.idHex)?.invite_ref;
  const [isInvalid, setInvalid] = useState(false);
  const [checking, setChecking] = useState(false);
  const isChecking = useRef(false);
  const isReady = access.user !== undefined && community !== undefined;

  const leadsOn = async (link: string): Promise<boolean> => {
    try {
      return community !== undefined && (await takeNewerKeys(access, community, link));
    } catch (error) {
      if (link === ownLink && error instanceof InviteError) setInvalid(true);
      return false; // Also if no relay answered, in which case it is retried.
    }
  };
  const checkNow = async (): Promise<boolean> => {
    if (!isReady || isChecking.current) return false;
    isChecking.current = true;
    setChecking(true);
    const door = openDoorLink();
    const links = new Set([ownLink, door && inviteRefOf(door)]);
    let isHelped = false;
    for (const link of links) isHelped ||= link !== undefined && (await leadsOn(link));
    isChecking.current = false;
    setChecking(false);
    return isHelped;
  };
  const check = useEffectEvent(() => void checkNow());
  useEffect(() => {
    if (!isReady) return undefined;
    const first = setTimeout(check, FIRST_CHECK_MS);
    const stopChecking = every(CHECK_MS, check);
    return () => {
      clearTimeout(first);
      stopChecking();
    };
  }, [isReady]);
  return { canRecover: isReady && ownLink !== undefined && !isDeadEnd && !isInvalid, checking, checkNow };
}
