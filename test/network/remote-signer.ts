// A remote signer (NIP-46) for tests. It holds an account's key and answers requests over relays. It can simulate
// faults.
import { randomUUID } from 'node:crypto';
import * as nip04 from 'nostr-tools/nip04';
import * as nip44 from 'nostr-tools/nip44';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { WebSocket } from 'ws';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { RelayConnection } from '#src/core/relay/relay-connection.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';

/** How the signer behaves. Tests change it while it runs. Fields that are undefined mean correct behaviour. */
export interface SignerScript {
  readonly delayMs?: number;
  /** Receives requests but never answers. */
  readonly silent?: boolean;
  /** Refuses with this reason, or with the function's result for the method. */
  readonly refuse?: string | ((method: string) => string | undefined);
  /** The secret key of another account, to which the signer's user has switched. */
  readonly otherAccount?: Uint8Array;
  /** Replaces the content of the events that it signs. */
  readonly rewrite?: string;
  /** Encrypts its answers with the older NIP-04. */
  readonly nip04Answers?: boolean;
}

export interface SignerRequest {
  readonly id: string;
  readonly method: string;
  readonly params: readonly string[];
}

export interface RemoteSigner {
  /** The account for which it signs. */
  readonly pubkey: string;
  /** The signer's own public key, to which apps send their requests. */
  readonly signerPubkey: string;
  /** The link for signing in to the app (`bunker://`). */
  readonly link: string;
  /** All received requests, oldest first. One that arrived over several relays is included several times. */
  readonly requests: readonly SignerRequest[];
  /**
   * Resolves when the relays forward requests to the signer. Earlier ones are lost, and the app repeats them after 30
   * seconds.
   */
  readonly ready: Promise<unknown>;
  /** Accepts the app's own link (`nostrconnect://`), as if the user had scanned it. */
  accept(link: string): Promise<void>;
  /** Without an argument, the signer behaves correctly again. */
  script(change?: SignerScript): void;
  close(): Promise<void>;
}

const REQUEST_KIND = 24_133;
const openSocket = ((url) => new WebSocket(url)) as OpenSocket;

export function startRemoteSigner(
  relays: readonly string[],
  accountKey: Uint8Array = generateSecretKey(),
  firstScript: SignerScript = {},
): RemoteSigner {
  const signerKey = generateSecretKey();
  const signerPubkey = getPublicKey(signerKey);
  const secret = randomUUID();
  const connections = new Map<string, RelayConnection>();
  const seen = new Set<string>();
  const requests: SignerRequest[] = [];
  let script = firstScript;

  const send = async (client: string, answer: object) => {
    const text = JSON.stringify(answer);
    const content = script.nip04Answers
      ? nip04.encrypt(signerKey, client, text)
      : nip44.encrypt(text, nip44.getConversationKey(signerKey, client));
    const template = { kind: REQUEST_KIND, content, tags: [['p', client]], created_at: nowSecs() };
    const event = finalizeEvent(template, signerKey);
    await Promise.allSettled(Array.from(connections.values(), (connection) => connection.event(event)));
  };

  const receive = async ({ id: eventId, pubkey: client, content }: NostrEvent) => {
    if (seen.has(eventId)) return;
    seen.add(eventId);
    const text = nip44.decrypt(content, nip44.getConversationKey(signerKey, client));
    const request = JSON.parse(text) as SignerRequest;
    requests.push(request);
    // Like many signers, it requires events to name their author, and doesn't answer other requests.
    if (request.method === 'sign_event' && !(JSON.parse(request.params[0] ?? '') as Partial<NostrEvent>).pubkey) return;
    const { delayMs, silent, refuse, otherAccount = accountKey, rewrite } = script;
    if (silent) return;
    if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs));
    const { id, method } = request;
    const refusal = typeof refuse === 'function' ? refuse(method) : refuse;
    const answer = refusal ? { error: refusal } : answerTo(request, otherAccount, { secret, relays, rewrite });
    await send(client, { id, ...answer });
  };

  const listenOn = async (relay: string, onReady = () => {}) => {
    if (connections.has(relay)) return;
    const connection = new RelayConnection(relay, { openSocket });
    connections.set(relay, connection);
    try {
      for await (const message of connection.req([{ kinds: [REQUEST_KIND], '#p': [signerPubkey] }])) {
        if (message[0] === 'EOSE') onReady();
        if (message[0] === 'EVENT') receive(message[2]).catch((error: unknown) => console.error(error));
      }
    } catch {
      // The relay was closed at the end of the test.
    }
  };
  const ready = Promise.all(relays.map((relay) => new Promise<void>((resolve) => void listenOn(relay, resolve))));

  const query = new URLSearchParams([...relays.map((relay) => ['relay', relay]), ['secret', secret]]);
  return {
    pubkey: getPublicKey(accountKey),
    signerPubkey,
    link: `bunker://${signerPubkey}?${query.toString()}`,
    requests,
    ready,
    async accept(link) {
      const { host, searchParams } = new URL(link.replace(/^nostrconnect:/, 'http:'));
      for (const relay of searchParams.getAll('relay')) void listenOn(relay);
      await send(host, { id: randomUUID(), result: searchParams.get('secret') });
    },
    script(change = {}) {
      script = change;
    },
    async close() {
      await Promise.all(Array.from(connections.values(), (connection) => connection.close()));
    },
  };
}

interface SignerFacts {
  readonly secret: string;
  readonly relays: readonly string[];
  readonly rewrite?: string;
}

function answerTo({ method, params }: SignerRequest, key: Uint8Array, { secret, relays, rewrite }: SignerFacts) {
  const [first = '', second = ''] = params;
  switch (method) {
    case 'connect':
      return second && second !== secret ? { error: 'wrong secret' } : { result: 'ack' };
    case 'get_public_key':
      return { result: getPublicKey(key) };
    case 'get_relays':
      return { result: JSON.stringify(Object.fromEntries(relays.map((url) => [url, { read: true, write: true }]))) };
    case 'sign_event': {
      const template = JSON.parse(first) as EventTemplate;
      return { result: JSON.stringify(finalizeEvent({ ...template, content: rewrite ?? template.content }, key)) };
    }
    case 'nip04_encrypt':
      return { result: nip04.encrypt(key, first, second) };
    case 'nip04_decrypt':
      return { result: nip04.decrypt(key, first, second) };
    case 'nip44_encrypt':
      return { result: nip44.encrypt(second, nip44.getConversationKey(key, first)) };
    case 'nip44_decrypt':
      return { result: nip44.decrypt(second, nip44.getConversationKey(key, first)) };
    default:
      return { error: `Method not found: ${method}` };
  }
}

const nowSecs = (): number => Math.floor(Date.now() / 1_000);
