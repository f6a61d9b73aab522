// What this device has fetched once and for all. It lies in local storage, since the first screen asks for it.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { fnv1a32 } from '#src/core/fnv1a.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { dmPullFloorKey, dmSyncedKey } from '#src/core/names/storage-keys.ts';

type Protocol = 'nip17' | 'nip04';

/** Whether all messages of the protocol have been fetched to this device once. */
export const isDmSynced = (protocol: Protocol, pubkey: Pubkey | undefined): boolean =>
  pubkey !== undefined && readLocal(dmSyncedKey(protocol, pubkey)) === '1';

export function markDmSynced(protocol: Protocol, pubkey: Pubkey | undefined): void {
  if (pubkey) writeLocal(dmSyncedKey(protocol, pubkey), '1');
}

/**
 * Until when the old-style messages of these people have been fetched from these relays, in unix seconds. Somebody new
 * may have written before that, so other people have no such date.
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
