import { bytesToHex } from '@noble/hashes/utils.js';
import type { Community } from '../types.ts';
import { epochKeyCommitment } from './entity-ids.ts';

const names = new WeakMap<Uint8Array, string>();

/**
 * Identifies a root in storage and caches without revealing it. The epoch alone isn't enough, because two roots can
 * have the same one: a member may have been led out of a banned organiser's copy, or two members may have rotated the
 * keys concurrently.
 */
export function rootNameOf({ root, rootEpoch }: Pick<Community, 'root' | 'rootEpoch'>): string {
  if (rootEpoch === 0n) return '0';
  const name = names.get(root) ?? `${rootEpoch}.${bytesToHex(epochKeyCommitment(rootEpoch, root)).slice(0, 16)}`;
  names.set(root, name);
  return name;
}
