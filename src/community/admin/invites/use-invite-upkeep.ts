import { bytesToHex } from '@noble/hashes/utils.js';
import { useEffect, useEffectEvent, useRef } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { grantEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { foldControlPlaneExhaustive } from '#src/community/sync/control/fold-whole-control.ts';
import { useCommunityDissolved } from '#src/community/sync/control/use-community-dissolved.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { findSeveredEpoch } from '#src/community/sync/rekey/severed-epoch.ts';
import { type OpenCommunityAccess, useCommunityAccess } from '../use-community-change.ts';
import { refreshInviteLinks } from './refresh-invite-links.ts';
import { revokeOwnInviteLinks } from './revoke-invite-links.ts';
import { useOwnInviteLinks } from './use-invite-links.ts';

/**
 * What an account owes its invite links when it opens a community: they have to lead to its present keys, and they go when
 * the account may not invite any more.
 */
export function useInviteUpkeep(community: Community | undefined): void {
  const me = useCurrentUser().user?.pubkey;
  const openAccess = useCommunityAccess(community);
  const { data: state, isFetching } = useControlState(community);
  const isAlive = useCommunityDissolved(community).data === null;
  const hasLinks = useOwnInviteLinks(community).length > 0;
  const duty =
    community && state && me && hasLinks && isAlive && !isFetching ? inviteDuty(state, community, me) : undefined;
  // Each is done once for the keys, the relays and the look that the community has.
  const look = String(community && state?.heads.get(community.idHex)?.version);
  const name = community && duty && [duty, community.idHex, community.rootEpoch, look, ...community.relays].join(' ');
  const done = useRef(new Set<string>());

  const fulfil = useEffectEvent(async (owed: string) => {
    if (!community || done.current.has(owed)) return;
    done.current.add(owed);
    try {
      const access = await openAccess();
      if (duty === 'revoke') await revokeIfSure(access);
      else await refreshInviteLinks(access, await findSeveredEpoch(access.pool, community));
    } catch (error) {
      // The next change of the community brings another attempt.
      done.current.delete(owed);
      syncLog('invites', `${community.idHex.slice(0, 8)}: own links left as they are: ${String(error)}`);
    }
  });
  useEffect(() => {
    if (name) void fulfil(name);
  }, [name, state]);
}

/** A revoked link never works again, so this device must have read all that says who may invite. */
async function revokeIfSure(access: OpenCommunityAccess): Promise<void> {
  const { community, pool, user } = access;
  const read = await foldControlPlaneExhaustive(pool, community, { isPatient: true });
  if (!read) throw new Error('the community could not be read to the end');
  if (inviteDuty(read.folded, community, user.pubkey) !== 'revoke') return;
  await revokeOwnInviteLinks(access, { skipRegistry: true });
}

/** Nothing for somebody who never held a role: their roles may not have come yet. */
export function inviteDuty(
  { banned, heads, ownerHex, roster }: ControlState,
  { id }: Pick<Community, 'id'>,
  me: Pubkey,
): 'refresh' | 'revoke' | undefined {
  const mayInvite = hasCommunityPermission(roster, me, ownerHex, PERMISSIONS.CREATE_INVITE);
  if (mayInvite) return banned.has(me) ? undefined : 'refresh';
  return heads.has(bytesToHex(grantEntityId(id, parseHex32(me)))) ? 'revoke' : undefined;
}
