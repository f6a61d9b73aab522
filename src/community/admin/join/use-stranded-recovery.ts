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

/**
 * For somebody who came in by a link to keys that were out of date: whoever made the link may have brought it up to date since,
 * or the settings name another one by now. `checkNow` tells whether that has helped. `canRecover`: the member's own link is
 * still to lead on, as far as anybody knows.
 */
export function useStrandedRecovery(community: Community | undefined, isDeadEnd: boolean) {
  const access = useJoinAccess();
  const ownLink = useCommunityListEntry(community?.idHex)?.invite_ref;
  const [isOver, setOver] = useState(false);
  const [checking, setChecking] = useState(false);
  const isChecking = useRef(false);
  const isReady = access.user !== undefined && community !== undefined;

  const leadsOn = async (link: string): Promise<boolean> => {
    try {
      return community !== undefined && (await takeNewerKeys(access, community, link));
    } catch (error) {
      if (link === ownLink && error instanceof InviteError) setOver(true);
      return false; // Or no relay answered: it is tried again.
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
  useEffect(() => (isReady ? every(CHECK_MS, check) : undefined), [isReady]);
  return { canRecover: isReady && ownLink !== undefined && !isDeadEnd && !isOver, checking, checkNow };
}
