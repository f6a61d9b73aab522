// Derives the keys of a community's streams. Anyone who has the first argument can read the stream, and write to it
// unless writing is restricted.
import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { publicKeyOf } from '#src/core/relay/signature-engine.ts';
import {
  combineIds,
  deriveScalar,
  type EpochInput,
  hkdf32,
  keyInfo,
  parseHex32,
  require32,
  ZERO_ID,
} from './key-info.ts';
import { type DerivedStreamKey, deriveStreamKey } from './stream-key-memo.ts';

/** `secret` is the channel's own key, or the community root for a public channel. */
export function deriveChannelStreamKey(secret: Uint8Array, channelId: Uint8Array, epoch: EpochInput): DerivedStreamKey {
  require32({ secret, channelId });
  return deriveStreamKey('tavrine/channel', secret, channelId, epoch);
}

export function deriveControlStreamKey(
  communityRoot: Uint8Array,
  communityId: Uint8Array,
  epoch: EpochInput,
): DerivedStreamKey {
  require32({ communityRoot, communityId });
  return deriveStreamKey('tavrine/control', communityRoot, communityId, epoch);
}

/** Its public key is the community's control address. Only holders of the control root can write there. */
export function deriveControlSignerKey(
  controlRoot: Uint8Array,
  communityId: Uint8Array,
  epoch: EpochInput,
): DerivedStreamKey {
  require32({ controlRoot, communityId });
  return deriveStreamKey('tavrine/control-signer', controlRoot, communityId, epoch);
}

export function deriveGuestbookStreamKey(
  communityRoot: Uint8Array,
  communityId: Uint8Array,
  epoch: EpochInput,
): DerivedStreamKey {
  require32({ communityRoot, communityId });
  return deriveStreamKey('tavrine/guestbook', communityRoot, communityId, epoch);
}

/** Its public key identifies the voice room of this channel and epoch. */
export function deriveVoiceSignerKey(secret: Uint8Array, channelId: Uint8Array, epoch: EpochInput): DerivedStreamKey {
  require32({ secret, channelId });
  return deriveStreamKey('tavrine/voice-signer', secret, channelId, epoch);
}

export function deriveVoiceMediaKey(secret: Uint8Array, channelId: Uint8Array, epoch: EpochInput): Uint8Array {
  require32({ secret, channelId });
  return hkdf32(secret, keyInfo('tavrine/voice-media', channelId, epoch));
}

/** The media key of one participant of a call. */
export function deriveVoiceSenderKey(mediaKey: Uint8Array, identity: string): Uint8Array {
  require32({ mediaKey });
  return hkdf32(mediaKey, keyInfo('tavrine/voice-sender', sha256(utf8ToBytes(identity))));
}

/**
 * Can be read by everyone who knows the community's id, including former members, so that they learn that it was
 * dissolved.
 */
export function deriveDissolvedStreamKey(communityId: Uint8Array): DerivedStreamKey {
  require32({ communityId });
  return deriveStreamKey('tavrine/dissolved', communityId, ZERO_ID);
}

/** The address at which a channel's rotation to `epoch` is announced. `priorRoot` is the community root in force. */
export function deriveRekeyPseudonymKey(
  priorRoot: Uint8Array,
  channelId: Uint8Array,
  epoch: EpochInput,
): DerivedStreamKey {
  require32({ priorRoot, channelId });
  return deriveStreamKey('tavrine/rekey-pseudonym', priorRoot, channelId, epoch);
}

/** The address at which the rotation from `priorRoot` to the root of `epoch` is announced. */
export function deriveBaseRekeyPseudonymKey(
  priorRoot: Uint8Array,
  communityId: Uint8Array,
  epoch: EpochInput,
): DerivedStreamKey {
  require32({ priorRoot, communityId });
  return deriveStreamKey('tavrine/base-rekey-pseudonym', priorRoot, communityId, epoch);
}

export function deriveChannelWriterKey(
  writerSecret: Uint8Array,
  channelId: Uint8Array,
  writerEpoch: EpochInput,
): DerivedStreamKey {
  require32({ writerSecret, channelId });
  return deriveStreamKey('tavrine/channel-writer', writerSecret, channelId, writerEpoch);
}

/** The stream through which a channel's keys are handed out. */
export function deriveChannelAccessKey(
  communityRoot: Uint8Array,
  channelId: Uint8Array,
  epoch: EpochInput,
): DerivedStreamKey {
  require32({ communityRoot, channelId });
  return deriveStreamKey('tavrine/channel-access', communityRoot, channelId, epoch);
}

/** The key that signs the wrap of one rumor, so that the author can have relays delete it later. */
export function deriveWrapOwnerKey(
  authorSecret: Uint8Array,
  streamPk: string,
  rumorId: Uint8Array,
): { readonly sk: Uint8Array; readonly pk: Pubkey } {
  require32({ authorSecret, rumorId });
  const sk = deriveScalar(authorSecret, keyInfo('tavrine/wrap-owner', combineIds(parseHex32(streamPk), rumorId)));
  return { sk, pk: publicKeyOf(sk) };
}

/** The conversation key of an invite bundle, derived from the token in its link. */
export const deriveInviteKey = (secret: Uint8Array): Uint8Array =>
  hkdf32(secret, keyInfo('tavrine/invite-key', ZERO_ID));

/** Labels one recipient's copy of a key, so that only its sender and its recipient know whose it is. */
export function recipientPseudonym(
  rotatorXonly: Uint8Array,
  recipientXonly: Uint8Array,
  scopeId: Uint8Array,
  epoch: EpochInput,
): Uint8Array {
  require32({ rotatorXonly, recipientXonly });
  return hkdf32(concatBytes(rotatorXonly, recipientXonly), keyInfo('tavrine/recipient-pseudonym', scopeId, epoch));
}
