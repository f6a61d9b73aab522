import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isRootVouched } from '#src/community/protocol/fold/root-voucher.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { foldControlPlaneExhaustive } from '#src/community/sync/control/fold-whole-control.ts';
import { loadControlEditions } from '#src/community/sync/control/load-control-editions.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { waitForTurn } from '#src/community/sync/duties/backstop-delay.ts';
import { vouchForRoot } from '#src/community/sync/rekey/vouch-for-root.ts';
import type { CommunityAccess } from '../community-access.ts';
import { useCommunityAccess } from '../use-community-change.ts';

/**
 * Signs for a root that has no signature yet. Older versions didn't add one, and people who join by an invite link are
 * warned about that.
 */
export function RootVoucher({ community }: { readonly community: Community }): null {
  const me = useCurrentUser().user?.pubkey;
  const openAccess = useCommunityAccess(community);
  const { data: state } = useControlState(community);
  const isReady = me !== undefined && state !== undefined && mayVouch(state, me);
  const vouch = useEffectEvent(async (signal: AbortSignal) => {
    if (state) await vouchInTurn(await openAccess(), state, signal);
  });
  const root = `${community.idHex} ${community.rootEpoch}`;
  useEffect(() => {
    if (!isReady) return undefined;
    const controller = new AbortController();
    vouch(controller.signal).catch(() => {}); // The next visit tries again.
    return () => controller.abort();
  }, [isReady, root]);
  return null;
}

const mayVouch = ({ banned, ownerHex, roster }: ControlState, member: Pubkey): boolean =>
  !banned.has(member) && hasCommunityPermission(roster, member, ownerHex, PERMISSIONS.BAN);

type VoucherAccess = Pick<CommunityAccess, 'community' | 'pool' | 'user'>;

/** Waits a while first: usually the signature already exists or another staff member adds it. */
export async function vouchInTurn(
  { community, pool, user }: VoucherAccess,
  state: ControlState,
  signal: AbortSignal,
  pause = waitForTurn,
): Promise<void> {
  const isDone = async (rights: ControlState) =>
    isRootVouched(await loadControlEditions(community.idHex), rights, community);
  if (await isDone(state)) return;
  await pause(state, user.pubkey, signal);
  const read = signal.aborted ? undefined : await foldControlPlaneExhaustive(pool, community);
  if (!read || signal.aborted || !mayVouch(read.folded, user.pubkey) || (await isDone(read.folded))) return;
  await vouchForRoot({ pool, user }, community, read.folded);
}
