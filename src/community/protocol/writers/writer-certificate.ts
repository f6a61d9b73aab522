// The writers of an epoch share one key. To keep them from passing it on unnoticed, each message also contains a
// signature over its author's name by the epoch's certifier. The signed event is never published; it only exists
// because signers sign events.
import { schnorr } from '@noble/curves/secp256k1.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { epochBytes, parseHex32 } from '../keys/key-info.ts';
import type { WriterLog } from '../types.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { certifierOf } from './writer-log.ts';

const CERTIFICATE_KIND = 3320;
const SIGNATURE = /^[0-9a-f]{128}$/i;

/** Cached, because every message of an epoch contains its author's certificate. */
const verdicts = new BoundedMap<string, boolean>(4_096);

export function writerCertDigest(
  communityId: Uint8Array,
  channelId: ChannelId,
  epoch: number,
  author: Pubkey,
): Uint8Array {
  const label = utf8ToBytes('tavrine/writer-cert');
  return sha256(concatBytes(label, communityId, parseHex32(channelId), epochBytes(epoch), parseHex32(author)));
}

export function writerCertEventId(certifier: Pubkey, digest: Uint8Array): Uint8Array {
  const event = [0, certifier, 0, CERTIFICATE_KIND, [['digest', bytesToHex(digest)]], ''];
  return sha256(utf8ToBytes(JSON.stringify(event)));
}

export function signWriterCertificate(certifierSecret: Uint8Array, digest: Uint8Array): string {
  const certifier = bytesToHex(schnorr.getPublicKey(certifierSecret)) as Pubkey;
  return bytesToHex(schnorr.sign(writerCertEventId(certifier, digest), certifierSecret));
}

export function verifyWriterCertificate(certifier: Pubkey, digest: Uint8Array, signature: string): boolean {
  if (!SIGNATURE.test(signature)) return false;
  return verdicts.recall(`${certifier}${bytesToHex(digest)}${signature}`, () =>
    schnorr.verify(hexToBytes(signature), writerCertEventId(certifier, digest), hexToBytes(certifier)),
  );
}

/** Whether the epoch requires certificates and this one is valid for the member. */
export function isValidWriterCertificate(
  communityId: Uint8Array,
  log: WriterLog,
  epoch: number,
  member: Pubkey,
  certificate: string,
): boolean {
  const certifier = certifierOf(log, epoch);
  if (!certifier) return false;
  return verifyWriterCertificate(certifier, writerCertDigest(communityId, log.channel, epoch, member), certificate);
}
