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
 * Maintains the account's invite links when it opens a community: updates them to the current keys, and revokes them if
 * the account may no longer invite.
 */
export function useInviteUpkeep(community: Community | undefined): void {
  const me = useCurrentUser().user?.pubkey;
  const openAccess = useCommunityAccess(community);
  const { data: state, isFetching } = useControlState(community);
  const isAlive = useCommunityDissolved(community).data === null;
  const hasLinks = useOwnInviteLinks(community).length > 0;
  const owed = community && state && me && isAlive && !isFetching ? inviteDuty(state, community, me) : undefined;
  // The community may still count links that the account has revoked.
  const isCounted = me !== undefined && (state?.registriesByCreator.get(me)?.length ?? 0) > 0;
  const duty = hasLinks || (owed === 'refresh' && isCounted) ? owed : undefined;
  // Runs once for each combination of keys, relays and metadata.
  const version = String(community && state?.heads.get(community.idHex)?.version);
  const name =
    community && duty && [duty, community.idHex, community.rootEpoch, version, ...community.relays].join(' ');
  const done = useRef(new Set<string>());

  const fulfil = useEffectEvent(async (task: string) => {
    if (!community || done.current.has(task)) return;
    done.current.add(task);
    try {
      const access = await openAccess();
      if (duty === 'revoke') await revokeIfSure(access);
      else await refreshInviteLinks(access, await findSeveredEpoch(access.pool, community));
    } catch (error) {
      // The next change of the community triggers another attempt.
      done.current.delete(task);
      syncLog('invites', `${community.idHex.slice(0, 8)}: own links left as they are: ${String(error)}`);
    }
  });
  useEffect(() => {
    if (name) void fulfil(name);
  }, [name, state]);
}

/** A revoked link can't be restored, so this first makes sure that all roles and bans have been read. */
async function revokeIfSure(access: OpenCommunityAccess): Promise<void> {
  const { community, pool, user } = access;
  const read = await foldControlPlaneExhaustive(pool, community, { isPatient: true });
  if (!read) throw new Error('the community could not be read to the end');
  if (inviteDuty(read.folded, community, user.pubkey) !== 'revoke') return;
  await revokeOwnInviteLinks(access, { skipRegistry: true });
}

/** `undefined` for members who never had a role, because their roles may not have arrived yet. */
export function inviteDuty(
  { banned, heads, ownerHex, roster }: ControlState,
  { id }: Pick<Community, 'id'>,
  me: Pubkey,
): 'refresh' | 'revoke' | undefined {
  const mayInvite = hasCommunityPermission(roster, me, ownerHex, PERMISSIONS.CREATE_INVITE);
  if (mayInvite) return banned.has(me) ? undefined : 'refresh';
  return heads.has(bytesToHex(grantEntityId(id, parseHex32(me)))) ? 'revoke' : undefined;
}
