import { schnorr } from '@noble/curves/secp256k1.js';
import { minePow } from '#src/accounts/signers/proof-of-work.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { publicKeyOf } from '#src/core/relay/signature-engine.ts';
import { EPHEMERAL_STREAM_WRAP_KIND, PLAIN_SEAL_KIND, STREAM_WRAP_KIND } from '../kinds.ts';
import type { StreamKey } from '../types.ts';
import { encryptForStream } from './stream-cipher.ts';
import { StreamError } from './stream-error.ts';

export interface StreamWrapOptions {
  /** Relays let this key delete the wrap later. Defaults to a random key that nobody has. */
  readonly owner?: Pubkey;
  /** When relays may delete it, in unix seconds. */
  readonly expiration?: number | undefined;
  /** Whether relays only forward it, without storing it. */
  readonly ephemeral?: boolean;
}

/** Creates the event that relays see. `nowSecs` is its date, which is independent of the rumor's. */
export async function wrapStreamSeal(
  seal: NostrEvent,
  streamKey: StreamKey,
  nowSecs: number,
  { owner = nobody(), expiration, ephemeral = false }: StreamWrapOptions = {},
): Promise<NostrEvent> {
  const { convKey, pk, sk } = streamKey;
  if (!sk) throw new Error('the key that signs in this stream is not held');
  const tags = [['p', owner]];
  if (expiration !== undefined) tags.push(['expiration', String(Math.floor(expiration))]);
  const content = encryptForStream(convKey, JSON.stringify(seal));
  const kind = ephemeral ? EPHEMERAL_STREAM_WRAP_KIND : STREAM_WRAP_KIND;
  return signWithSecretKey(await minePow({ kind, content, tags, created_at: nowSecs }, pk), sk, pk);
}

const nobody = () => publicKeyOf(schnorr.utils.randomSecretKey());

/** Copies a plaintext seal into another stream. Its author's signature stays valid. */
export async function rewrapPlainSeal(seal: NostrEvent, streamKey: StreamKey, nowSecs: number): Promise<NostrEvent> {
  if (seal.kind !== PLAIN_SEAL_KIND) throw new StreamError('bad-seal-kind', 'only plaintext seals survive a re-wrap');
  return wrapStreamSeal(seal, streamKey, nowSecs);
}
