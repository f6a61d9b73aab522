import { bytesToHex } from '@noble/hashes/utils.js';
import type { Community } from '../types.ts';
import { epochKeyCommitment } from './entity-ids.ts';

/**
 * Identifies a root in storage and caches without revealing it. The epoch alone isn't enough, because two roots can
 * have the same one: a member may have been led out of a banned organiser's copy, or two members may have rotated the
 * keys concurrently.
 */
export const rootNameOf = ({ root, rootEpoch }: Pick<Community, 'root' | 'rootEpoch'>): string =>
  rootEpoch === 0n ? '0' : `${rootEpoch}.${bytesToHex(epochKeyCommitment(rootEpoch, root)).slice(0, 16)}`;
