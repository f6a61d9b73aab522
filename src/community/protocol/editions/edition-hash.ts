import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { type EpochInput, epochBytes, ZERO_ID } from '../keys/key-info.ts';

// Both labels are part of every published hash, so they must never change.
const LABEL = utf8ToBytes('zemlor-community/v1/edition');
const PREFIX = concatBytes(epochBytes(LABEL.length), LABEL);
const SIGNER_LABEL = utf8ToBytes('tavrine/edition-signer');

/** The hash by which the next version refers to this one. Versions are truncated to their lower 64 bits. */
export function editionHash(
  entityId: Uint8Array,
  version: EpochInput,
  prevHash: Uint8Array | undefined,
  contentBytes: Uint8Array,
): Uint8Array {
  return sha256(preimage(entityId, version, prevHash, contentBytes));
}

/** Also covers the author, so two authors of the same edition get different hashes. */
export function boundEditionHash(
  entityId: Uint8Array,
  version: EpochInput,
  prevHash: Uint8Array | undefined,
  contentBytes: Uint8Array,
  authorXonly: Uint8Array,
): Uint8Array {
  return sha256(concatBytes(preimage(entityId, version, prevHash, contentBytes), SIGNER_LABEL, authorXonly));
}

function preimage(
  entityId: Uint8Array,
  version: EpochInput,
  prevHash: Uint8Array | undefined,
  contentBytes: Uint8Array,
): Uint8Array {
  return concatBytes(
    PREFIX,
    entityId,
    epochBytes(version),
    Uint8Array.of(prevHash ? 1 : 0),
    prevHash ?? ZERO_ID,
    epochBytes(contentBytes.length),
    contentBytes,
  );
}
