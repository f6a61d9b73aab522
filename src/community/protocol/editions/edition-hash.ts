import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { type EpochInput, epochBytes, ZERO_ID } from '../keys/key-info.ts';

// Both texts are part of every hash that has ever been cited, so they never change.
const LABEL = utf8ToBytes('zemlor-community/v1/edition');
const PREFIX = concatBytes(epochBytes(LABEL.length), LABEL);
const SIGNER_LABEL = utf8ToBytes('tavrine/edition-signer');

/** What the next version names as its predecessor. Of a version beyond 64 bits only the low ones count. */
export function editionHash(
  entityId: Uint8Array,
  version: EpochInput,
  prevHash: Uint8Array | undefined,
  contentBytes: Uint8Array,
): Uint8Array {
  return sha256(preimage(entityId, version, prevHash, contentBytes));
}

/** Two authors of the same edition get different hashes. */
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
