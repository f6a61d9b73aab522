import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { every, nowMs } from '#src/core/clock.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import { entryFromInviteBundle } from './invite-entry.ts';
import { openInvite } from './open-invite.ts';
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
    const invite = parseInviteLink(inviteRef ?? '');
    if (!canRecover || !invite || isChecking.current) return false;
    isChecking.current = true;
    setChecking(true);
    // Whoever leaves while the link is being opened has left.
    const startedAtMs = nowMs();
    try {
      const bundle = await openInvite(access.pool, invite, access.fallbackRelays);
      if (BigInt(bundle.root_epoch) <= community.rootEpoch) return false;
      const entry = { ...entryFromInviteBundle(bundle, { inviteRef }), added_at: startedAtMs };
      await access.changeList({ type: 'add', entry });
      return true;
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
