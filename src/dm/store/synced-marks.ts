// What this device has fetched before. Kept in local storage, because the first screen needs it synchronously.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { fnv1a32 } from '#src/core/fnv1a.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { dmPullFloorKey, dmSyncedKey } from '#src/core/names/storage-keys.ts';

type Protocol = 'nip17' | 'nip04';

/** Whether messages of the protocol have been fetched to this device at least once. */
export const isDmSynced = (protocol: Protocol, pubkey: Pubkey | undefined): boolean =>
  pubkey !== undefined && readLocal(dmSyncedKey(protocol, pubkey)) === '1';

export function markDmSynced(protocol: Protocol, pubkey: Pubkey | undefined): void {
  if (pubkey) writeLocal(dmSyncedKey(protocol, pubkey), '1');
}

/**
 * The time up to which old-style messages of these people were fetched from these relays, in unix seconds. Undefined
 * for a different set of people, because a new one may have written earlier.
 */
export function readNip04PullFloor(
  pubkey: Pubkey,
  relays: readonly string[],
  peers: readonly string[],
): number | undefined {
  const [floor, hash] = readLocal(dmPullFloorKey(pubkey, relays.join(',')))?.split(':') ?? [];
  const secs = Number(floor);
  return hash === hashOf(peers) && Number.isFinite(secs) && secs > 0 ? secs : undefined;
}

export function writeNip04PullFloor(
  pubkey: Pubkey,
  relays: readonly string[],
  peers: readonly string[],
  floorSecs: number,
): void {
  writeLocal(dmPullFloorKey(pubkey, relays.join(',')), `${floorSecs}:${hashOf(peers)}`);
}

const hashOf = (peers: readonly string[]): string => fnv1a32(peers.toSorted().join(',')).toString(36);
