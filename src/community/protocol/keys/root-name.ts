import { bytesToHex } from '@noble/hashes/utils.js';
import type { Community } from '../types.ts';
import { epochKeyCommitment } from './entity-ids.ts';

/**
 * Names a root in storage and caches, without telling it. Two roots can have the same epoch: a member may be led out of a
 * banned organiser's copy, or two people may change the keys at once.
 */
export const rootNameOf = ({ root, rootEpoch }: Pick<Community, 'root' | 'rootEpoch'>): string =>
  rootEpoch === 0n ? '0' : `${rootEpoch}.${bytesToHex(epochKeyCommitment(rootEpoch, root)).slice(0, 16)}`;
