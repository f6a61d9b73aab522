// The streams of a community: who holds the secret named first can read the stream, and write where nobody restricts it.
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

/** `secret` is the channel's key: its own, or the community root for a public channel. */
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

/** Its address is the community's control address: only holders of the control root can write there. */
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

/** Its address names the voice room of this channel and epoch. */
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

/** Everyone who knows the community's id can read here, former members too, and learn that it has ended. */
export function deriveDissolvedStreamKey(communityId: Uint8Array): DerivedStreamKey {
  require32({ communityId });
  return deriveStreamKey('tavrine/dissolved', communityId, ZERO_ID);
}

/** Where a channel's rotation to `epoch` is announced; `priorRoot` is the community root in force. */
export function deriveRekeyPseudonymKey(
  priorRoot: Uint8Array,
  channelId: Uint8Array,
  epoch: EpochInput,
): DerivedStreamKey {
  require32({ priorRoot, channelId });
  return deriveStreamKey('tavrine/rekey-pseudonym', priorRoot, channelId, epoch);
}

/** Where the rotation from `priorRoot` to the root of `epoch` is announced. */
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

/** The stream that hands out a channel's keys. */
export function deriveChannelAccessKey(
  communityRoot: Uint8Array,
  channelId: Uint8Array,
  epoch: EpochInput,
): DerivedStreamKey {
  require32({ communityRoot, channelId });
  return deriveStreamKey('tavrine/channel-access', communityRoot, channelId, epoch);
}

/** The key that owns the wrap of one rumor, so that its author can have the relays delete it later. */
export function deriveWrapOwnerKey(
  authorSecret: Uint8Array,
  streamPk: string,
  rumorId: Uint8Array,
): { readonly sk: Uint8Array; readonly pk: Pubkey } {
  require32({ authorSecret, rumorId });
  const sk = deriveScalar(authorSecret, keyInfo('tavrine/wrap-owner', combineIds(parseHex32(streamPk), rumorId)));
  return { sk, pk: publicKeyOf(sk) };
}

/** The conversation key of an invite bundle, from the secret in its link. */
export const deriveInviteKey = (secret: Uint8Array): Uint8Array =>
  hkdf32(secret, keyInfo('tavrine/invite-key', ZERO_ID));

/** Names one recipient's copy of a key, so that only the two of them can tell whose it is. */
export function recipientPseudonym(
  rotatorXonly: Uint8Array,
  recipientXonly: Uint8Array,
  scopeId: Uint8Array,
  epoch: EpochInput,
): Uint8Array {
  require32({ rotatorXonly, recipientXonly });
  return hkdf32(concatBytes(rotatorXonly, recipientXonly), keyInfo('tavrine/recipient-pseudonym', scopeId, epoch));
}
