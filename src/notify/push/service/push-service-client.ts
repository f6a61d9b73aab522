// Client of the push service, which is a peer on relays: requests and answers are encrypted events.
import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { nowMs as relayNowMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { PowSecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { PushServiceSubscription } from '../watches/types.ts';

const PUSH_CALL_KIND = 25_742;
const TIMEOUT_MS = 20_000;
/** Clocks differ, and an answer may arrive before its request has reached the last relay. */
const REPLY_SLACK_SECS = 5;

/** Where the service delivers to. The field names are defined by its protocol. */
export type PushRegistration =
  | {
      readonly method: 'web';
      readonly endpoint: string;
      readonly p256dh: string;
      readonly auth: string;
      /** The service uses it to sign its requests to the browser's push server. */
      readonly vapid_private_key: string;
    }
  | { readonly method: 'apn'; readonly token: string; readonly topic: string; readonly environment: string };

class PushServiceError extends Error {
  override readonly name = 'PushServiceError';
}

/** The service doesn't know this device, or has forgotten it: call `create` first. */
export const isUnknownClientError = (error: unknown): boolean =>
  error instanceof PushServiceError && /unknown client/i.test(error.message);

export interface PushServiceClientOptions {
  /** Hex. */
  readonly servicePubkey: string;
  readonly relays: readonly RelayUrl[];
  /** Identifies this device to the service. */
  readonly secretKey: Uint8Array;
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly nowMs?: () => number;
  readonly timeoutMs?: number;
}

interface Reply {
  readonly id: string;
  readonly result?: unknown;
  readonly error?: unknown;
}

interface ReplyWait {
  /** The call's id. */
  readonly id: string;
  readonly since: number;
  readonly signal: AbortSignal;
  readonly onReply: (reply: Reply) => void;
}

export class PushServiceClient {
  readonly #options: PushServiceClientOptions;
  readonly #signer: PowSecretKeySigner;

  constructor(options: PushServiceClientOptions) {
    this.#options = options;
    this.#signer = new PowSecretKeySigner(options.secretKey);
  }

  async create(registration: PushRegistration): Promise<void> {
    await this.call('create', registration);
  }

  /** Replaces everything that this device has registered before. */
  async set(subscriptions: readonly PushServiceSubscription[]): Promise<void> {
    await this.call('set', { subscriptions });
  }

  async get(): Promise<unknown[]> {
    const result = (await this.call('get')) as { readonly subscriptions?: unknown } | null | undefined;
    return Array.isArray(result?.subscriptions) ? result.subscriptions : [];
  }

  /** Makes the service forget this device. */
  async delete(): Promise<void> {
    await this.call('delete');
  }

  async ping(): Promise<void> {
    await this.call('ping');
  }

  /** Rejects with a `PushServiceError` when the service refuses or doesn't answer. */
  async call(method: string, params?: object): Promise<unknown> {
    const { nowMs = relayNowMs, pool, relays, servicePubkey, timeoutMs = TIMEOUT_MS } = this.#options;
    const id = bytesToHex(randomBytes(8));
    const nowSecs = Math.floor(nowMs() / 1_000);
    const request = await this.#signer.signEvent({
      kind: PUSH_CALL_KIND,
      created_at: nowSecs,
      tags: [['p', servicePubkey]],
      content: await this.#signer.nip44.encrypt(servicePubkey, JSON.stringify({ id, method, params })),
    });
    const done = new AbortController();
    const timer = setTimeout(() => done.abort(), timeoutMs);
    try {
      let onReply: (reply?: Reply) => void = () => {};
      const reply = new Promise<Reply | undefined>((resolve) => (onReply = resolve));
      done.signal.addEventListener('abort', () => onReply(), { once: true });
      const publish = async (url: RelayUrl) => {
        // Subscribe first: relays don't store the answers, so a quick one would be missed.
        await this.#listen(url, { id, since: nowSecs - REPLY_SLACK_SECS, signal: done.signal, onReply });
        await pool.relay(url).event(request, { signal: done.signal });
      };
      // One relay is enough, so a slow or unreachable one doesn't delay the others.
      void Promise.allSettled(relays.map(publish));
      return resultOf(await reply, method);
    } finally {
      clearTimeout(timer);
      done.abort();
    }
  }

  /** Resolves once the subscription is active or has failed: another relay may still deliver the answer. */
  #listen(url: RelayUrl, { id, onReply, signal, since }: ReplyWait): Promise<void> {
    const { pool, servicePubkey } = this.#options;
    return new Promise((resolve) => {
      const read = async () => {
        const devicePubkey = await this.#signer.getPublicKey();
        const filter = { kinds: [PUSH_CALL_KIND], authors: [servicePubkey], '#p': [devicePubkey], since };
        for await (const [type, , event] of pool.relay(url).req([filter], { signal, cache: false })) {
          if (type !== 'EVENT') resolve();
          const reply = type === 'EVENT' ? await this.#readReply(event) : undefined;
          if (reply?.id === id) return onReply(reply);
        }
      };
      read().then(resolve, () => resolve());
    });
  }

  async #readReply({ content }: NostrEvent): Promise<Reply | undefined> {
    try {
      const reply = parseJsonObject(await this.#signer.nip44.decrypt(this.#options.servicePubkey, content));
      return reply as Reply | undefined;
    } catch {
      return undefined;
    }
  }
}

function resultOf(reply: Reply | undefined, method: string): unknown {
  if (!reply) throw new PushServiceError('The push service did not answer');
  if (!('error' in reply)) return reply.result;
  throw new PushServiceError(textOf(reply.error) || `Push ${method} failed`);
}

const textOf = (error: unknown): string =>
  typeof error === 'object' && error !== null ? JSON.stringify(error) : error ? String(error as string) : '';
