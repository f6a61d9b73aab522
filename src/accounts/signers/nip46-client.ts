// Accounts whose key is in a remote signer (NIP-46): each operation is an encrypted request over the signer's relays.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { steadyMs, nowSeconds, sleep } from '#src/core/clock.ts';
import { TooLargeError } from '#src/core/contracts/errors.ts';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Cipher, Signer, SignOptions } from '#src/core/contracts/signer.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { MAX_TEXT_BYTES, payloadLength } from '#src/core/nostr/nip44.ts';
import { isLargeEvent } from '#src/core/publish/large-event.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { parseRelayEvent } from '#src/core/relay/relay-frames.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Nip46Transport } from './nip46-transport.ts';
import { otherAccountError } from './pow-caching-signer.ts';
import { minePow } from './proof-of-work.ts';
import { PsbtUnsupportedError } from './psbt-signing.ts';
import { randomId } from './random-id.ts';
import { isProperlySigned, otherEventError } from './signed-copy.ts';
import { SignerSilentError } from './signer-silence.ts';

export interface Nip46ClientOptions {
  readonly transport: Nip46Transport;
  readonly bunkerPubkey: string;
  /** The key that identifies this device to the remote signer. */
  readonly clientSigner: Signer & { readonly nip04: Cipher; readonly nip44: Cipher };
  /** Many signers silently ignore an event that doesn't name its author. */
  readonly accountPubkey?: string | undefined;
  /** How long to wait for an answer before the request is sent again. The time doubles with each attempt. */
  readonly attemptTimeoutMs?: number;
  /** Multiplied by `attemptTimeoutMs`, the total time for requests other than signatures. */
  readonly attempts?: number;
  /** A signature may need the user's approval. */
  readonly signTimeoutMs?: number;
  /** Limits concurrent requests, so that a list of conversations doesn't flood the signer. */
  readonly maxInFlight?: number;
}

/** An error reported by the remote signer. */
class Nip46Error extends Error {
  override readonly name = 'Nip46Error';
}

type Answer = { readonly result: string } | { readonly error: Error };

interface OpenRequest {
  readonly id: string;
  readonly method: string;
  readonly json: string;
  readonly answer: Promise<Answer>;
  readonly settle: (answer: Answer) => void;
  /** Aborted when the request has ended. */
  readonly ended: AbortSignal;
  /** Copies that are being signed, or that no relay has accepted yet. */
  underway: number;
  signed?: { readonly event: NostrEvent; readonly atMs: number };
  copies: number;
  /** By relay, how often its connection has opened since the request was made. */
  readonly opened: Map<string, number>;
}

const REQUEST_KIND = 24_133;
const RESIGN_AFTER_RESUME_MS = 5_000;
/**
 * A signed request is reused until it is this many times `attemptTimeoutMs` old. A signer that comes back online only
 * receives newer ones.
 */
const STALE_AFTER_WAITS = 2;
const MAX_WAIT_DOUBLING = 4;
/**
 * Some relays close the connection instead of refusing an event that is too large. Such a request fails after this many
 * new connections. A login counts as another one.
 */
const MAX_CONNECTIONS = 5;

const TEXTS = messageDescriptorMap({
  psbtUnsupported: {
    id: 'nip46Signer.psbtUnsupported',
    defaultMessage:
      "Your remote signer doesn't support sending Bitcoin. Update your signer, or log in with your secret key. ({detail})",
  },
  tooLarge: { id: 'nip46Signer.tooLarge', defaultMessage: 'This is too large for your remote signer.' },
  silent: { id: 'signerWithNudge.timedOut', defaultMessage: 'Signer timed out' },
  unreachable: { id: 'signerWithNudge.relayUnreachable', defaultMessage: 'Signer relay unreachable' },
});

const tooLargeError = () => new TooLargeError('signer', translate(TEXTS.tooLarge));

const UNKNOWN_METHOD =
  /(unknown|invalid|unsupported|no\s+such)\s+method|unknown\s+command|not\s+implemented|not\s+supported|not\s+found/i;

/** Whether an error message means that the signer doesn't know the method. */
const isUnsupportedMethodError = (text: string): boolean => UNKNOWN_METHOD.test(text);

export class Nip46Client implements Signer {
  readonly #options: Nip46ClientOptions & Required<Omit<Nip46ClientOptions, 'accountPubkey'>>;
  readonly #requests = new Map<string, OpenRequest>();
  #clientPubkey: Promise<string> | undefined;
  #inFlight = 0;
  readonly #waiting: { readonly isBackground: boolean; readonly start: () => void }[] = [];
  #resumeTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: Nip46ClientOptions) {
    this.#options = { attemptTimeoutMs: 30_000, attempts: 2, signTimeoutMs: 300_000, maxInFlight: 4, ...options };
  }

  getPublicKey(): Promise<string> {
    return this.#request('get_public_key');
  }

  async signEvent(template: EventTemplate, { signal }: SignOptions = {}): Promise<NostrEvent> {
    const authored = JSON.stringify({ ...template, pubkey: this.#options.accountPubkey });
    const event = parseRelayEvent(parseJsonObject(await this.#request('sign_event', [authored], signal)));
    if (!event || event.kind !== template.kind || event.content !== template.content) throw otherEventError();
    // Some signers use the key of the account that is selected in them, but keep the requested author.
    if (!isProperlySigned(event)) throw otherAccountError();
    return event;
  }

  async getRelays(): Promise<Record<string, { read: boolean; write: boolean }>> {
    return JSON.parse(await this.#request('get_relays')) as Record<string, { read: boolean; write: boolean }>;
  }

  readonly nip04: Cipher = {
    encrypt: (peer, text) => this.#request('nip04_encrypt', [peer, text]),
    decrypt: (peer, text) => this.#request('nip04_decrypt', [peer, text]),
  };

  readonly nip44: Cipher = {
    encrypt: (peer, text) => this.#request('nip44_encrypt', [peer, text]),
    decrypt: (peer, text) => this.#request('nip44_decrypt', [peer, text]),
  };

  /** Introduces this device to the signer. The secret is part of the signer's link. */
  connect(secret?: string): Promise<string> {
    return this.#request('connect', [this.#options.bunkerPubkey, ...(secret ? [secret] : [])]);
  }

  async signPsbt(psbtHex: string): Promise<string> {
    try {
      return await this.#request('sign_psbt', [psbtHex]);
    } catch (error) {
      const detail = error instanceof Error ? error.message : '';
      if (!isUnsupportedMethodError(detail)) throw error;
      throw new PsbtUnsupportedError(translate(TEXTS.psbtUnsupported, { detail }), { cause: error });
    }
  }

  async #request(method: string, params: readonly string[] = [], signal?: AbortSignal): Promise<string> {
    await this.#takeSlot(method.endsWith('_decrypt'));
    try {
      return await this.#ask(method, params, signal);
    } finally {
      const next = this.#waiting.shift();
      if (next) next.start();
      else this.#inFlight--;
    }
  }

  /** Requests that the user is waiting for overtake decryptions in the queue. */
  async #takeSlot(isBackground: boolean): Promise<void> {
    if (this.#inFlight < this.#options.maxInFlight) {
      this.#inFlight++;
      return;
    }
    await new Promise<void>((start) => {
      const firstBackground = isBackground ? -1 : this.#waiting.findIndex((waiting) => waiting.isBackground);
      const place = firstBackground === -1 ? this.#waiting.length : firstBackground;
      this.#waiting.splice(place, 0, { isBackground, start });
    });
  }

  async #ask(method: string, params: readonly string[], signal?: AbortSignal): Promise<string> {
    const { attemptTimeoutMs, attempts, signTimeoutMs } = this.#options;
    await this.#start();
    signal?.throwIfAborted();
    const { request, end } = openRequest(method, params);
    if (byteLength(request.json) > MAX_TEXT_BYTES) throw tooLargeError();
    signal?.addEventListener('abort', end, { once: true });
    this.#requests.set(request.id, request);
    syncLog('nip46', `→ ${method} ${request.id.slice(0, 8)}`);

    const startMs = steadyMs();
    const elapsedMs = () => steadyMs() - startMs;
    const spanMs = method === 'sign_event' ? signTimeoutMs : attemptTimeoutMs * attempts;
    let publishError: unknown;
    const publish = () =>
      this.#publish(request).then(
        () => (publishError = undefined),
        (error: unknown) => {
          publishError = error;
          syncLog('nip46', `✗ ${method} publish failed: ${reasonOf(error)}`);
        },
      );
    try {
      for (let waitMs = attemptTimeoutMs; ; waitMs = Math.min(waitMs * 2, attemptTimeoutMs * MAX_WAIT_DOUBLING)) {
        void publish();
        const leftMs = spanMs - elapsedMs();
        const answer = await Promise.race([request.answer, sleep(Math.min(waitMs, leftMs), request.ended)]);
        signal?.throwIfAborted();
        const copies = `${request.copies} ${request.copies === 1 ? 'copy' : 'copies'}`;
        if (answer && 'result' in answer) {
          syncLog('nip46', `← ${method} ok in ${elapsedMs()}ms (${copies})`);
          return answer.result;
        }
        if (answer) {
          syncLog('nip46', `✗ ${method} rejected by bunker in ${elapsedMs()}ms: ${answer.error.message}`);
          throw answer.error;
        }
        if (waitMs >= leftMs || elapsedMs() >= spanMs) {
          syncLog('nip46', `✗ ${method} unanswered after ${elapsedMs()}ms (${copies})`);
          // Some relays never acknowledge these events, so only the connection shows whether the signer could be
          // reached.
          const reason = translate(this.#options.transport.isConnected ? TEXTS.silent : TEXTS.unreachable);
          throw new SignerSilentError(reason, { cause: publishError });
        }
        syncLog('nip46', `… ${method} unanswered after ${elapsedMs()}ms, re-publishing`);
      }
    } finally {
      signal?.removeEventListener('abort', end);
      this.#requests.delete(request.id);
      end();
    }
  }

  /** Sends a copy of the request. It is signed again if the last copy is too old. */
  async #publish(request: OpenRequest, { relay, resign = false }: { relay?: string; resign?: boolean } = {}) {
    const { transport, attemptTimeoutMs } = this.#options;
    request.copies++;
    request.underway++;
    try {
      const isStale = !request.signed || steadyMs() - request.signed.atMs >= attemptTimeoutMs * STALE_AFTER_WAITS;
      if (isStale || resign) request.signed = { event: await this.#signRequest(request.json), atMs: steadyMs() };
      if (!request.signed || request.ended.aborted) return;
      const patience = new AbortController();
      void sleep(attemptTimeoutMs, request.ended).then(() => patience.abort());
      const { event } = request.signed;
      await transport.event(event, { relay, signal: patience.signal }).catch((error: unknown) => {
        const isRefused = relay === undefined && !patience.signal.aborted;
        if (isRefused && isLargeEvent(event)) request.settle({ error: tooLargeError() });
        throw error;
      });
    } finally {
      request.underway--;
    }
  }

  async #signRequest(json: string): Promise<NostrEvent> {
    const { clientSigner, bunkerPubkey } = this.#options;
    const content = await clientSigner.nip44.encrypt(bunkerPubkey, json);
    const template = { kind: REQUEST_KIND, content, tags: [['p', bunkerPubkey]], created_at: nowSeconds() };
    return clientSigner.signEvent(await minePow(template, await this.#start()));
  }

  /** Subscribes to answers when the first request is made. Returns the key to which they are sent. */
  #start(): Promise<string> {
    if (!this.#clientPubkey) {
      const starting = this.#options.clientSigner.getPublicKey();
      this.#clientPubkey = starting;
      starting.then(
        (pubkey) => this.#listen(pubkey),
        () => (this.#clientPubkey = undefined), // The device's secret store may be locked for now.
      );
    }
    return this.#clientPubkey;
  }

  #listen(clientPubkey: string): void {
    const { transport, bunkerPubkey } = this.#options;
    const filter = { kinds: [REQUEST_KIND], authors: [bunkerPubkey], '#p': [clientPubkey] };
    const frames = transport.req([filter]);
    const releases = [
      // Relays don't store these events. The signer may only be connected to this relay, or its answer may have been
      // lost with the connection. Copies that no relay has accepted yet are sent by the transport itself.
      transport.onOpen((relay) => {
        for (const request of this.#requests.values()) {
          const count = (request.opened.get(relay) ?? 0) + 1;
          request.opened.set(relay, count);
          const isTooLarge = count >= MAX_CONNECTIONS && request.signed && isLargeEvent(request.signed.event);
          if (isTooLarge) request.settle({ error: tooLargeError() });
          else if (request.underway === 0) this.#publish(request, { relay }).catch(() => {});
        }
      }),
      transport.onResume(() => this.#resignAfterResume()),
    ];
    void (async () => {
      for await (const frame of frames) if (frame[0] === 'EVENT') await this.#receive(frame[2]);
      for (const release of releases) release();
      clearTimeout(this.#resumeTimer);
      for (const { settle } of this.#requests.values()) settle({ error: new SignerSilentError('transport closed') });
    })();
  }

  /** While the app was suspended, the signer may have discarded requests as outdated, and its answers were lost. */
  #resignAfterResume(): void {
    if (this.#requests.size === 0) return;
    const openThen = [...this.#requests.values()];
    clearTimeout(this.#resumeTimer);
    this.#resumeTimer = setTimeout(() => {
      for (const request of openThen) {
        if (request.ended.aborted) continue;
        const id = request.id.slice(0, 8);
        syncLog('nip46', `… ${id} unanswered ${RESIGN_AFTER_RESUME_MS}ms after resume, re-signing`);
        this.#publish(request, { resign: true }).catch(() => {});
      }
    }, RESIGN_AFTER_RESUME_MS);
  }

  async #receive(event: NostrEvent): Promise<void> {
    const { clientSigner, bunkerPubkey } = this.#options;
    if (event.pubkey !== bunkerPubkey || !isProperlySigned(event)) return;
    const text = await clientSigner.nip44
      .decrypt(bunkerPubkey, event.content)
      .catch(() => clientSigner.nip04.decrypt(bunkerPubkey, event.content))
      .catch(() => ''); // Not for this device, or damaged: keep waiting.
    const { id, result, error } = parseJsonObject(text) ?? {};
    const request = typeof id === 'string' ? this.#requests.get(id) : undefined;
    if (!request) return;
    if (typeof error === 'string' && error) request.settle({ error: new Nip46Error(error) });
    else if (typeof result === 'string') request.settle({ result });
    else request.settle({ error: new Nip46Error('malformed NIP-46 response') });
  }
}

function openRequest(method: string, params: readonly string[]): { request: OpenRequest; end: () => void } {
  const id = randomId();
  const controller = new AbortController();
  let settle: OpenRequest['settle'] = () => {};
  const answer = new Promise<Answer>((resolve) => {
    settle = resolve;
  });
  const json = padToAnswer(JSON.stringify({ id, method, params }), method, params);
  const ended = controller.signal;
  const request: OpenRequest = { id, method, json, answer, settle, ended, underway: 0, copies: 0, opened: new Map() };
  return { request, end: () => controller.abort() };
}

/** More than an answer has besides its result, and a signed event besides its template. */
const ANSWER_EXTRA_BYTES = 512;

/**
 * Makes a request as long as its answer. Relays that would refuse the answer then refuse the request, and the user
 * doesn't wait for a signer that can't be heard.
 */
function padToAnswer(json: string, method: string, [, text = '']: readonly string[]): string {
  const size = byteLength(json);
  const results: Readonly<Record<string, () => number>> = {
    sign_event: () => size,
    nip04_encrypt: () => Math.ceil((byteLength(text) * 4) / 3),
    nip44_encrypt: () => payloadLength(byteLength(text)),
  };
  const answerSize = (results[method]?.() ?? 0) + ANSWER_EXTRA_BYTES;
  return json + ' '.repeat(Math.max(0, answerSize - size));
}

const byteLength = (text: string): number => utf8ToBytes(text).length;
