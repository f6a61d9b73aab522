// Derives the keys of a direct call. Both sides compute them from the caller's secret.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { parseHex32, randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveVoiceMediaKey, deriveVoiceSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';

/** All calls use the first epoch of this fixed channel. Other apps use the same name. */
const CHANNEL_ID = sha256(utf8ToBytes('sarvik/dm-call'));
const EPOCH = 0;

/** The room's public key is the id of the call. Throws unless the secret consists of 64 hex characters. */
export function deriveDmCallKeys(secretHex: Hex64) {
  const secret = parseHex32(secretHex);
  return {
    room: deriveVoiceSignerKey(secret, CHANNEL_ID, EPOCH),
    mediaKey: deriveVoiceMediaKey(secret, CHANNEL_ID, EPOCH),
  };
}

export function newDmCallSecret(): { readonly secretHex: Hex64; readonly callId: Hex64 } {
  const secretHex = bytesToHex(randomKey32());
  return { secretHex, callId: deriveDmCallKeys(secretHex).room.pk };
}
