import { bytesToHex } from '@noble/hashes/utils.js';
import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { deriveGuestbookState } from '#src/community/sync/control/derive-guestbook-state.ts';
import { loadStoredGuestbook } from '#src/community/admin/guestbook/guestbook-rumors-query.ts';
import { useGuestbook } from '#src/community/admin/guestbook/use-guestbook.ts';
import { useCommunityActions } from '#src/community/admin/use-community-actions.ts';
import type { GuestbookStates } from '#src/community/protocol/guestbook/types.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { foldKnownControl } from '#src/community/sync/control/fold-control.ts';
import { readControlPlane, readGuestbookPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import type { CommunityRemoval } from '#src/community/sync/list/types.ts';
import { isCurrentRoot } from '#src/community/sync/wire/check-keys.ts';
import { useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import { wereNewKeysDeleted } from '#src/community/sync/rekey/were-new-keys-deleted.ts';
import { communityRemovalOf } from './community-removal-of.ts';

const TEXTS = messageDescriptorMap({
  title: { id: 'useSelfRemove.removed.title', defaultMessage: 'Removed from community' },
  ban: {
    id: 'useSelfRemove.banned.description',
    defaultMessage: 'You no longer have access to this community.',
  },
  kick: {
    id: 'useSelfRemove.kicked.description',
    defaultMessage: 'A moderator removed you from this community. You can rejoin with a new invite.',
  },
});

/** Removes the community from an account that was banned or kicked from it. */
export function useSelfRemove(community: Community | undefined, onRemoved: () => void): void {
  const { nostr: pool } = useNostr();
  const idHex = community?.idHex;
  const me = useCurrentUser().user?.pubkey;
  const addedAtMs = useCommunityListEntry(idHex)?.added_at;
  const { data: control } = useControlState(community);
  const { coalesced } = useGuestbook(community);
  const { drop } = useCommunityActions(community);
  const removal = community && me && control && removalIn(community, me, control, coalesced, addedAtMs);

  const confirmAndRemove = useEffectEvent(async (isWanted: () => boolean) => {
    if (!community || !me) return;
    // Under replaced keys, people who were locked out can kick members who were away.
    await isCurrentRoot(pool, community);
    if (!isWanted()) return;
    // The displayed state may be outdated. Removing a member by mistake is worse than a short delay.
    const confirmed = await readRemoval(pool, community, me, addedAtMs);
    if (!confirmed || !isWanted()) return;
    const { atMs, reason } = confirmed;
    syncLog('control', `${community.idHex.slice(0, 8)} ${reason} names ME — silent self-removal`);
    await drop(atMs, reason);
    toast({ title: translate(TEXTS.title), description: translate(TEXTS[reason]) });
    onRemoved();
  });
  useEffect(() => {
    if (!removal || !idHex) return undefined;
    let isWanted = true;
    confirmAndRemove(() => isWanted).catch(() => {}); // Opening the page again retries this.
    return () => {
      isWanted = false;
    };
  }, [removal, idHex, me]);
}

/** Determines the removal from the latest entries on relays. */
async function readRemoval(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  me: Pubkey,
  addedAtMs: number | undefined,
): Promise<{ readonly reason: CommunityRemoval; readonly atMs: number } | undefined> {
  await Promise.allSettled([readControlPlane(pool, community), readGuestbookPlane(pool, community)]);
  const [control, rumors] = await Promise.all([foldKnownControl(community), loadStoredGuestbook(community)]);
  if (!control) return undefined;
  const { coalesced } = deriveGuestbookState(community, rumors, control, undefined, nowMs());
  const reason = removalIn(community, me, control, coalesced, addedAtMs);
  // A member who was kicked while offline may have been invited again since.
  const kickedMs = reason === 'kick' ? coalesced.get(me)?.ms : undefined;
  if (!reason || (await wereNewKeysDeleted(pool, community))) return undefined;
  return { reason, atMs: Math.min(kickedMs ?? Infinity, nowMs()) };
}

const removalIn = (
  { id, owner }: Community,
  me: Pubkey,
  { banned, headEditions }: ControlState,
  guestbook: GuestbookStates | undefined,
  addedAtMs: number | undefined,
): CommunityRemoval | undefined =>
  communityRemovalOf({
    selfHex: me,
    ownerHex: owner,
    banned: banned.has(me),
    banlistHeadAtSecs: headEditions.get(bytesToHex(banListEntityId(id)))?.createdAt,
    guestbook: guestbook?.get(me),
    addedAtMs,
  });
