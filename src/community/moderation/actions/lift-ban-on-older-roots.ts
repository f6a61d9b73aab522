import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { newestControlState } from '#src/community/admin/community-access.ts';
import { rewrapPlainSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { controlWriteKeysAt } from '#src/community/protocol/editions/control-write-keys.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import type { Community, StreamKey } from '#src/community/protocol/types.ts';
import { sendToRelays } from '#src/community/sync/rekey/send-key-rumor.ts';
import { getCachedSeal } from '#src/community/sync/store/seal-cache.ts';

/**
 * An invite link from before a ban leads to the keys of that time, and people who use it are checked against the ban
 * list under those keys. So this publishes the current list there too, as far as this account can write.
 * `bannedAtSecs`: when the lifted ban began.
 */
export async function liftBanOnOlderRoots(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  bannedAtSecs: number,
): Promise<void> {
  const { banned, headEditions } = await newestControlState(community);
  const keys = olderControlKeys(community, bannedAtSecs, banned);
  if (keys.length === 0) return;
  const list = headEditions.get(bytesToHex(banListEntityId(community.id)));
  const seal = list && (await getCachedSeal(community.idHex, list.opened.rumorId));
  if (!seal) return;
  registerStreamAuthKeys(keys, community.relays);
  await Promise.all(
    keys.map(async (key) => sendToRelays(pool, community.relays, await rewrapPlainSeal(seal, key, nowSeconds()))),
  );
}

/** The control keys of roots that were replaced after `sinceSecs`. */
function olderControlKeys(community: Community, sinceSecs: number, banned: ReadonlySet<Pubkey>): StreamKey[] {
  const { heldRoots, rootEpoch } = community;
  return heldRoots.flatMap((root) => {
    const { epoch, retiredAt = 0 } = root;
    if (epoch === rootEpoch || retiredAt < sinceSecs) return [];
    // A member who was away since then would read that the founder of a later root is banned, and wouldn't follow.
    const isWayClosed = heldRoots.some((next) => next.epoch > epoch && next.refounder && banned.has(next.refounder));
    return isWayClosed ? [] : controlWriteKeysAt(community, root);
  });
}
