// Each wrap names its own owner key, with which its author can have relays delete it. If the account's secret key is on
// this device, owner keys are derived from it; otherwise, they are random and stored encrypted.
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { type EventId, isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { wrapOwnerKey } from '#src/core/names/kv-prefixes.ts';
import { publicKeyOf } from '#src/core/relay/signature-engine.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';
import { deriveWrapOwnerKey } from '#src/community/protocol/keys/stream-keys.ts';

const sealedKeys = () => secretKv(getLocalDb().kv);

/** The owner of a message's wraps on one stream. The same each time the message is sent. */
export async function wrapOwnerOf(
  localSecret: Uint8Array | undefined,
  streamPk: Pubkey,
  rumorId: EventId,
): Promise<Pubkey> {
  if (localSecret) return deriveWrapOwnerKey(localSecret, streamPk, hexToBytes(rumorId)).pk;
  const stored = await storedKey(rumorId);
  if (stored) return publicKeyOf(stored);
  const created = schnorr.utils.randomSecretKey();
  // Not awaited: a message that can't be deleted later is better than one that isn't sent.
  sealedKeys()
    .set(wrapOwnerKey(rumorId), bytesToHex(created))
    .catch(() => {});
  return publicKeyOf(created);
}

/**
 * All keys that can own wraps of the message. Includes both types, because the account may have been used without its
 * secret key before.
 */
export async function ownerKeysOf(
  localSecret: Uint8Array | undefined,
  streamPk: Pubkey,
  rumorId: EventId,
): Promise<Uint8Array[]> {
  const derived = localSecret ? [deriveWrapOwnerKey(localSecret, streamPk, hexToBytes(rumorId)).sk] : [];
  const stored = await storedKey(rumorId);
  return stored ? [...derived, stored] : derived;
}

export const hasWrapOwnKey = async (localSecret: Uint8Array | undefined, rumorId: EventId): Promise<boolean> =>
  localSecret !== undefined || (await storedKey(rumorId)) !== undefined;

export const forgetWrapOwnKey = (rumorId: EventId): Promise<void> =>
  sealedKeys()
    .delete(wrapOwnerKey(rumorId))
    .catch(() => {}); // It isn't needed any more.

async function storedKey(rumorId: EventId): Promise<Uint8Array | undefined> {
  const stored = await sealedKeys()
    .get(wrapOwnerKey(rumorId))
    .catch(() => undefined);
  return isHex64(stored) ? hexToBytes(stored) : undefined;
}
