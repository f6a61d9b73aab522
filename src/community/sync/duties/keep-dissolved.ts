// Everyone who knows a community can write to the address of its dissolution marker, and can therefore also have relays
// delete it. Newcomers would then join a dead community. So the owner's device restores the marker.
import { useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { CommunityId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { DISSOLVED_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { patientPool } from '#src/core/relay/patient-relay.ts';
import { lendStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { rewrapPlainSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveDissolvedStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community, StreamKey } from '#src/community/protocol/types.ts';
import { findDissolveMarker } from '../control/find-dissolve-marker.ts';
import { waitForStreamAuth } from '../history/wait-for-stream-auth.ts';
import { sendToRelays } from '../rekey/send-key-rumor.ts';
import { checkInOneTab } from '../restore/check-in-one-tab.ts';
import { earlyPool } from '../restore/early-pool.ts';
import { noteLoss, noteReturn, type RestoreNote } from '../restore/restore-times.ts';

/** A dissolved community. It isn't in the account's list any more. */
interface Dissolved {
  readonly communityId: CommunityId;
  readonly owner: Pubkey;
  readonly relays: readonly RelayUrl[];
  /** The marker with the owner's signature. */
  readonly seal: NostrEvent;
  readonly note?: RestoreNote;
}

const CHECK_MS = 1_200_000;

const dissolved = new KvPrefixMap<Dissolved>({ prefix: DISSOLVED_PREFIX });

type Pool = Pick<RelayPool, 'relay'>;

const streamKeyOf = (communityId: CommunityId): StreamKey => deriveDissolvedStreamKey(parseHex32(communityId));

/** `marker`: the published wrap. */
export function keepDissolveMarker({ idHex, owner, relays }: Community, marker: NostrEvent): void {
  const { seal } = openStreamWrap(marker, streamKeyOf(idHex));
  dissolved.set(idHex, { communityId: idHex, owner, relays, seal });
}

/**
 * Checks all relays and republishes markers that were also missing in an earlier check. Resolves to the time of the
 * next check.
 */
export async function restoreDissolveMarkers(pool: Pool, owner: Pubkey): Promise<number> {
  await dissolved.ready();
  let nextMs = deviceMs() + CHECK_MS;
  for (const id of dissolved.ids()) {
    const community = dissolved.get(id);
    if (community?.owner !== owner) continue;
    const { communityId, note, seal } = community;
    const lacking = await relaysWithout(pool, community);
    if (lacking.length === 0) {
      if (note?.dueMs !== undefined) dissolved.set(id, { ...community, note: noteReturn(note, deviceMs()) });
      continue;
    }
    const loss = noteLoss(note, deviceMs(), Math.random());
    const isDue = (loss.dueMs ?? 0) <= deviceMs();
    if (isDue) await sendToRelays(pool, lacking, await rewrapPlainSeal(seal, streamKeyOf(communityId), nowSeconds()));
    else nextMs = Math.min(nextMs, loss.dueMs ?? nextMs);
    dissolved.set(id, { ...community, note: isDue ? noteReturn(loss, deviceMs()) : loss });
  }
  return nextMs;
}

/** The relays that answered but don't have the marker. */
async function relaysWithout(pool: Pool, { communityId, owner, relays }: Dissolved): Promise<RelayUrl[]> {
  const streamKey = streamKeyOf(communityId);
  const giveBackKeys = lendStreamAuthKeys([streamKey], relays);
  const checks = relays.map(async (relay) => {
    const isOpen = await waitForStreamAuth(relay, () => [streamKey]);
    return isOpen && !(await findDissolveMarker(pool, relay, communityId, owner)) ? relay : [];
  });
  const answers = await Promise.allSettled(checks);
  giveBackKeys();
  return answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []));
}

const watchDissolveMarkers = (pool: Pool, owner: Pubkey): Release =>
  checkInOneTab(`dissolved ${owner}`, (_, isOverdue) =>
    restoreDissolveMarkers(isOverdue ? earlyPool(pool) : patientPool(pool), owner),
  );

export function DissolvedCommunities(): null {
  const { nostr } = useNostr();
  const me = useCurrentUser().user?.pubkey;
  useEffect(() => (me ? watchDissolveMarkers(nostr, me) : undefined), [nostr, me]);
  return null;
}
