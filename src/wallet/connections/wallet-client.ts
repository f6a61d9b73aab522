// Connects to a wallet service, which answers encrypted requests over its own relays (NIP-47).
import { hexToBytes } from '@noble/hashes/utils.js';
import { Nip46Transport } from '#src/accounts/signers/nip46-transport.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { isProperlySigned } from '#src/accounts/signers/signed-copy.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { isRecord, parseJsonObject } from '#src/core/shapes.ts';
import type { WalletUri } from './wallet-uri.ts';

export interface WalletClient {
  /**
   * Resolves to the result. Rejects with a `WalletRefusal`, or with a `WalletSilence` if it is unknown what became of
   * the request. Calls `leave` right before sending the request, and doesn't send it if `leave` rejects.
   */
  request(
    method: string,
    params?: object,
    timeoutMs?: number,
    leave?: () => Promise<void>,
  ): Promise<Readonly<Record<string, unknown>>>;
  close(): void;
}

/** The service has refused. `NOT_SENT`: no relay accepted the request, so the service never received it. */
export class WalletRefusal extends Error {
  override readonly name = 'WalletRefusal';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

export class WalletSilence extends Error {
  override readonly name = 'WalletSilence';
}

const INFO_KIND = 13_194;
const REQUEST_KIND = 23_194;
const ANSWER_KIND = 23_195;
const INFO_TIMEOUT_MS = 4_000;
const ANSWER_TIMEOUT_MS = 10_000;

export function connectWallet({ relays, secret, walletPubkey }: WalletUri): WalletClient {
  const transport = new Nip46Transport(relays);
  const signer = new SecretKeySigner(hexToBytes(secret));
  let cipher: Promise<'nip04' | 'nip44'> | undefined;
  return {
    async request(method, params = {}, timeoutMs = ANSWER_TIMEOUT_MS, leave) {
      const name = await (cipher ??= chooseCipher(transport, walletPubkey, relays.length));
      const content = await signer[name].encrypt(walletPubkey, JSON.stringify({ method, params }));
      const expirySecs = nowSeconds() + Math.ceil(timeoutMs / 1000);
      const tags = [
        ['p', walletPubkey],
        // A wallet that was offline must not pay after the timeout.
        ['expiration', String(expirySecs)],
        ...(name === 'nip44' ? [['encryption', 'nip44_v2']] : []),
      ];
      const event = await signer.signEvent({ kind: REQUEST_KIND, tags, content, created_at: nowSeconds() });
      await leave?.();
      const answer = await exchange(transport, event, walletPubkey, timeoutMs);
      const text = await signer[answer.content.includes('?iv=') ? 'nip04' : 'nip44']
        .decrypt(walletPubkey, answer.content)
        .catch(() => ''); // Treated like no answer.
      return resultOf(text);
    },
    close: () => transport.close(),
  };
}

/** The cipher that the service announces. Services without an announcement are older and use NIP-04. */
async function chooseCipher(
  transport: Nip46Transport,
  walletPubkey: string,
  relayCount: number,
): Promise<'nip04' | 'nip44'> {
  let searched = 0;
  const signal = AbortSignal.timeout(INFO_TIMEOUT_MS);
  const filter = { kinds: [INFO_KIND], authors: [walletPubkey], limit: 1 };
  for await (const frame of transport.req([filter], { signal })) {
    if (frame[0] === 'EOSE') {
      if (++searched === relayCount) break;
      continue;
    }
    const isOwn = frame[2].pubkey === walletPubkey && isProperlySigned(frame[2]);
    if (isOwn)
      return tagValue(frame[2].tags, 'encryption')
        ?.split(/[\s,]+/)
        .includes('nip44_v2')
        ? 'nip44'
        : 'nip04';
  }
  return 'nip04';
}

async function exchange(
  transport: Nip46Transport,
  request: NostrEvent,
  walletPubkey: string,
  timeoutMs: number,
): Promise<NostrEvent> {
  const controller = new AbortController();
  const timer = setTimeout(() => controller.abort(), timeoutMs);
  let refusal: WalletRefusal | undefined;
  try {
    const filter = { kinds: [ANSWER_KIND], authors: [walletPubkey], '#e': [request.id] };
    const frames = transport.req([filter], { signal: controller.signal });
    transport.event(request, { signal: controller.signal }).catch((error: unknown) => {
      if (controller.signal.aborted) return;
      refusal = new WalletRefusal('NOT_SENT', reasonOf(error));
      controller.abort();
    });
    for await (const frame of frames) {
      if (frame[0] !== 'EVENT') continue;
      const [, , event] = frame;
      const isAnswer = event.kind === ANSWER_KIND && tagValue(event.tags, 'e') === request.id;
      if (isAnswer && event.pubkey === walletPubkey && isProperlySigned(event)) return event;
    }
  } finally {
    clearTimeout(timer);
    controller.abort();
  }
  throw refusal ?? new WalletSilence('The wallet did not answer.');
}

function resultOf(text: string): Readonly<Record<string, unknown>> {
  const { error, result } = parseJsonObject(text) ?? {};
  if (isRecord(error)) {
    const { code, message } = error;
    throw new WalletRefusal(typeof code === 'string' ? code : 'OTHER', typeof message === 'string' ? message : '');
  }
  if (!isRecord(result)) throw new WalletSilence('The answer of the wallet can not be read.');
  return result;
}
