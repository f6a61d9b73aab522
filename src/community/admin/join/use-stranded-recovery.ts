import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { every } from '#src/core/clock.ts';
import { COMMUNITY_LISTS_KEY } from '#src/core/names/query-keys.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import { entryFromInviteBundle } from './invite-entry.ts';
import { openInvite } from './open-invite.ts';
import { useJoinAccess } from './use-create-and-join.ts';

const CHECK_MS = 60_000;

/**
 * For a member whom a new root has left behind: the invite link by which they came may lead to the new keys. `checkNow`
 * tells whether it did.
 */
export function useStrandedRecovery(community: Community | undefined, isStranded: boolean) {
  const { changeList, fallbackRelays, pool, user } = useJoinAccess();
  const queryClient = useQueryClient();
  const inviteRef = useCommunityListEntry(community?.idHex)?.invite_ref;
  const [checking, setChecking] = useState(false);
  const isRunning = useRef(false);
  const canRecover = isStranded && Boolean(inviteRef) && user !== undefined && community !== undefined;

  const checkNow = async (): Promise<boolean> => {
    const invite = canRecover && !isRunning.current ? parseInviteLink(inviteRef ?? '') : undefined;
    if (!invite || !community) return false;
    isRunning.current = true;
    setChecking(true);
    try {
      const bundle = await openInvite(pool, invite, fallbackRelays);
      if (bundle.community_id !== community.idHex || BigInt(bundle.root_epoch) <= community.rootEpoch) return false;
      await changeList({ type: 'add', entry: entryFromInviteBundle(bundle, { inviteRef }) });
      await queryClient.invalidateQueries({ queryKey: COMMUNITY_LISTS_KEY });
      return true;
    } catch {
      return false; // The next check may find it.
    } finally {
      isRunning.current = false;
      setChecking(false);
    }
  };
  const check = useEffectEvent(() => void checkNow());
  useEffect(() => (canRecover ? every(CHECK_MS, check) : undefined), [canRecover]);
  return { canRecover, checking, checkNow };
}
