// A Nostr relay in memory, for tests and for the network that `npm start` runs. It supports NIP-01, 09, 11, 40, 42 and
// 50, and simulates faults: see `RelayScript`.
import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { json } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { WebSocketServer, type WebSocket } from 'ws';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { compileFilter } from './event-table.ts';
import type { EventShelf, HouseRules } from './house-rules.ts';
import { type ClientFrame, hasValidSignature, isEvent, isFilter, parseFrame } from './relay-frames.ts';
import { recipientsOf, RelayStore, WRAP_KINDS } from './relay-store.ts';

/** How the relay behaves. Tests change it while it runs. Fields that are undefined mean correct behaviour. */
export interface RelayScript {
  /**
   * `streams`: community wraps (kinds 1059 and 21059) are only sent to sockets on which their author or a recipient in
   * their "p" tags has logged in. Everything else is public. `everyone`: nothing can be read or written before a login.
   */
  readonly login?: 'none' | 'streams' | 'everyone';
  /** As if the machine were off: open sockets are closed, new ones and HTTP requests refused. */
  readonly down?: boolean;
  /** Refuses events with this reason, or with the function's result for the event. */
  readonly refuseEvents?: string | ((event: NostrEvent) => string | undefined);
  /** Accepts only this many events in each period of `ms` milliseconds, and refuses the others as rate-limited. */
  readonly pace?: { readonly events: number; readonly ms: number };
  /** Closes further requests after a socket has sent this many within a minute. */
  readonly requestsPerMinute?: number;
  /** Refuses logins with this reason, or with the function's result for the event. */
  readonly refuseLogins?: string | ((event: NostrEvent) => string | undefined);
  /** Asks for logins only this long after a socket has opened, or after the relay has begun to require them. */
  readonly asksAfterMs?: number;
  /** Takes this long to check a login, and answers requests meanwhile. */
  readonly loginMs?: number;
  /** Takes this long to send the answer to a request, and doesn't consider logins that it accepts meanwhile. */
  readonly answerMs?: number;
  /** Doesn't answer events and logins for which this returns true, but accepts them. */
  readonly takesSilently?: (event: NostrEvent) => boolean;
  /** Answers longer frames only with a notice that they are too long. */
  readonly maxChars?: number;
  /** Closes requests with this reason, or with the function's result for the filters. */
  readonly closeRequests?: string | ((filters: readonly NostrFilter[]) => string | undefined);
  /** Receives everything, but stores and answers nothing. */
  readonly silent?: boolean;
  /** Confirms events, but neither stores nor forwards them. */
  readonly forget?: boolean;
  /** Closes each socket after sending this many more events over it (at least one). */
  readonly cutAfter?: number;
  /** Texts to send unchanged before the answer to each request. `$ID` stands for the request's id. */
  readonly junk?: readonly string[];
  /** Delays the answer to a request until the returned promise resolves. */
  readonly holdRequests?: (filters: readonly NostrFilter[]) => Promise<unknown> | undefined;
  /** Delays every answer. */
  readonly delayMs?: number;
  /** How far the Date header of HTTP responses is ahead of this machine's clock. */
  readonly clockAheadMs?: number;
  /** The maximum number of events for one filter, even if it asks for more. */
  readonly maxEvents?: number;
  /** `maxEvents` applies to all filters of a request together. */
  readonly sharesLimit?: boolean;
}

export interface TestRelay {
  readonly url: RelayUrl;
  /** All stored events, newest first. */
  readonly events: readonly NostrEvent[];
  /** The frames received from clients, oldest first. Only the last ten thousand are kept. */
  readonly received: readonly ClientFrame[];
  readonly socketCount: number;
  /** Adds events without checking logins or signatures, and sends them to open requests as usual. */
  add(...events: readonly NostrEvent[]): void;
  /** Without an argument, the relay behaves again as at its start. */
  script(change?: RelayScript): void;
  /** Sends the text unchanged to every open socket. */
  sendRaw(text: string): void;
  /** Closes all open sockets, but accepts new ones. */
  cut(): void;
  /** Deletes all events. */
  clear(): void;
  close(): Promise<void>;
}

const usedUrls = new Set<string>();

/**
 * If no port is given, uses a free one that no earlier relay had: the app remembers by URL how a relay behaves, for
 * example how many events it returns at most.
 */
export async function startTestRelay(options: { readonly port?: number } & RelayScript = {}): Promise<TestRelay> {
  const { port = 0, ...script } = options;
  const relay = new MemoryRelay(script);
  await relay.listen(port);
  if (port === 0 && usedUrls.has(relay.url)) {
    await relay.close();
    return startTestRelay(options);
  }
  usedUrls.add(relay.url);
  return relay;
}

/** Like `relay.script(change)`, for a relay in another process. */
export const scriptRelay = (url: string, change?: RelayScript): Promise<void> => put(url, '/script', change ?? null);

/** Like `relay.add(...events)`, for a relay in another process. */
export const addToRelay = (url: string, ...events: readonly NostrEvent[]): Promise<void> => put(url, '/events', events);

async function put(url: string, path: string, content: unknown): Promise<void> {
  const address = url.replace(/^ws/, 'http').replace(/\/$/, '') + path;
  const response = await fetch(address, { method: 'PUT', body: JSON.stringify(content) });
  if (!response.ok) throw new Error(`${address} answered ${response.status}`);
}

interface Client {
  readonly socket: WebSocket;
  readonly challenge: string;
  /** The public keys that have logged in. A socket can have many. */
  readonly logins: Set<string>;
  readonly requests: Map<string, readonly ((event: NostrEvent) => boolean)[]>;
  challenged: boolean;
  eventsSent: number;
  /** When the requests of the last minute arrived. */
  requestTimesMs: number[];
}

const DEFAULT_MAX_EVENTS = 1_000;
const MAX_FRAMES_KEPT = 10_000;
const LOGIN_KIND = 22_242;
const LOGIN_AGE_SECS = 600;

export class MemoryRelay implements TestRelay, EventShelf {
  readonly received: ClientFrame[] = [];
  readonly #store = new RelayStore();
  readonly #clients = new Set<Client>();
  readonly #http = createServer((request, response) => this.answerHttp(request, response));
  readonly #sockets = new WebSocketServer({ noServer: true });
  readonly #firstScript: RelayScript;
  #script: RelayScript;
  #span = { endsMs: 0, taken: 0 };
  /** What tests in other processes can change, by path. */
  readonly #changes: Readonly<Record<string, (content: unknown) => void>> = {
    '/script': (change) => this.script((change as RelayScript | null) ?? undefined),
    '/events': (events) => this.add(...(events as NostrEvent[])),
  };
  /** The relay's URL without the scheme. */
  #address: string;

  /** Must be set before the first client connects. */
  rules: HouseRules | undefined;

  /** A relay that shares its port with others gets its address here, and its requests from their server. */
  constructor(script: RelayScript, address = '') {
    this.#firstScript = script;
    this.#script = script;
    this.#address = address;
  }

  async listen(port: number): Promise<void> {
    this.#http.on('upgrade', (request, socket, head) => this.answerUpgrade(request, socket, head));
    await new Promise<void>((resolve, reject) => {
      this.#http.once('error', reject).listen(port, '127.0.0.1', resolve);
    });
    this.#address = `//localhost:${(this.#http.address() as AddressInfo).port}`;
  }

  get url(): RelayUrl {
    return `ws:${this.#address}` as RelayUrl;
  }

  get events(): NostrEvent[] {
    return this.#store.query([{}], Infinity, nowSecs(), () => true);
  }

  find(id: string): NostrEvent | undefined {
    return this.#store.get(id);
  }

  remove(event: NostrEvent): void {
    this.#store.remove(event);
  }

  get socketCount(): number {
    return this.#clients.size;
  }

  add(...events: readonly NostrEvent[]): void {
    for (const event of events) this.#take(event);
  }

  script(change?: RelayScript): void {
    this.#script = change ? { ...this.#script, ...change } : this.#firstScript;
    for (const client of this.#clients) {
      client.eventsSent = 0;
      this.#askIfNeeded(client);
    }
    if (this.#script.down) this.cut();
  }

  sendRaw(text: string): void {
    for (const { socket } of this.#clients) socket.send(text);
  }

  cut(): void {
    for (const { socket } of this.#clients) socket.terminate();
  }

  clear(): void {
    this.#store.clear();
  }

  async close(): Promise<void> {
    this.cut();
    this.#http.closeAllConnections();
    await new Promise((resolve) => this.#http.close(resolve));
  }

  answerUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    if (this.#script.down) socket.destroy();
    else this.#sockets.handleUpgrade(request, socket, head, (client) => this.#welcome(client));
  }

  answerHttp(request: IncomingMessage, response: ServerResponse): void {
    // Pages can't use this from a browser, because the headers below allow other sites only to read.
    const change = request.method === 'PUT' ? this.#changes[request.url ?? ''] : undefined;
    if (change) {
      json(request).then(
        (content) => {
          change(content);
          response.writeHead(204).end();
        },
        () => response.writeHead(400).end(),
      );
      return;
    }
    if (this.#script.down) {
      request.socket.destroy();
      return;
    }
    response.setHeader('Date', new Date(Date.now() + (this.#script.clockAheadMs ?? 0)).toUTCString());
    response.setHeader('Access-Control-Allow-Origin', '*');
    // `*` doesn't include "Authorization".
    response.setHeader('Access-Control-Allow-Headers', 'Authorization, *');
    response.setHeader('Access-Control-Expose-Headers', 'Date');
    if (request.method === 'OPTIONS') {
      response.writeHead(204).end();
      return;
    }
    if (this.rules?.answerHttp?.(request, response)) return;
    response.setHeader('Content-Type', 'application/nostr+json');
    const information = {
      name: `Local relay ${this.#address.slice(2)}`,
      description: 'Keeps everything in memory and forgets it when it ends.',
      supported_nips: [1, 9, 11, 40, 42, 50],
      limitation: {
        max_limit: this.#maxEvents,
        max_message_length: this.#script.maxChars,
        auth_required: this.#script.login === 'everyone',
      },
      ...this.rules?.information,
    };
    response.end(JSON.stringify(information));
  }

  #welcome(socket: WebSocket): void {
    const client: Client = {
      socket,
      challenge: randomUUID(),
      logins: new Set(),
      requests: new Map(),
      challenged: false,
      eventsSent: 0,
      requestTimesMs: [],
    };
    this.#clients.add(client);
    socket.on('close', () => this.#clients.delete(client));
    socket.on('error', () => socket.terminate());
    socket.on('message', (data) => this.#receive(client, (data as Buffer).toString()));
    this.#askIfNeeded(client);
  }

  #askIfNeeded(client: Client): void {
    if (!this.rules && (this.#script.login ?? 'none') === 'none') return;
    if (this.#script.asksAfterMs) setTimeout(() => this.#askForLogin(client), this.#script.asksAfterMs);
    else this.#askForLogin(client);
  }

  #receive(client: Client, text: string): void {
    const frame = parseFrame(text) ?? ['malformed'];
    this.received.push(frame);
    if (this.received.length > MAX_FRAMES_KEPT) this.received.splice(0, MAX_FRAMES_KEPT / 10);
    if (this.#script.silent) return;
    if (text.length > (this.#script.maxChars ?? Infinity)) {
      this.#send(client, ['NOTICE', 'payload reached size limit.']);
      return;
    }
    const [type, subject, ...rest] = frame;
    if (type === 'EVENT' && isEvent(subject)) this.#answerEvent(client, subject, this.#publish(client, subject));
    else if (type === 'AUTH' && isEvent(subject)) {
      const answer = () => this.#answerEvent(client, subject, this.#logIn(client, subject));
      if (this.#script.loginMs) setTimeout(answer, this.#script.loginMs);
      else answer();
    } else if (type === 'REQ' && typeof subject === 'string') void this.#request(client, subject, rest);
    else if (type === 'CLOSE' && typeof subject === 'string') client.requests.delete(subject);
    else this.#send(client, ['NOTICE', `invalid: ${text.slice(0, 100)}`]);
  }

  #answerEvent(client: Client, event: NostrEvent, refusal = ''): void {
    if (refusal === '' && this.#script.takesSilently?.(event)) return;
    // An event that the relay already has counts as accepted (NIP-01). But a script can refuse it, as some relays do.
    const taken = refusal === '' || (refusal.startsWith('duplicate:') && refusal !== this.#script.refuseEvents);
    this.#send(client, ['OK', event.id, taken, refusal]);
  }

  #logIn(client: Client, login: NostrEvent): string | undefined {
    const valueOf = (name: string) => login.tags.find((tag) => tag[0] === name)?.[1] ?? '';
    const refusal = reasonFor(this.#script.refuseLogins, login);
    if (refusal) return refusal;
    if (login.kind !== LOGIN_KIND) return 'invalid: not a login';
    if (valueOf('challenge') !== client.challenge) return 'invalid: not the challenge of this socket';
    if (!valueOf('relay').includes(this.#address)) return 'invalid: a login for another relay';
    if (Math.abs(login.created_at - nowSecs()) > LOGIN_AGE_SECS) return 'invalid: made too long ago or ahead of time';
    if (!hasValidSignature(login)) return 'invalid: wrong id or signature';
    client.logins.add(login.pubkey);
    return undefined;
  }

  #publish(client: Client, event: NostrEvent): string | undefined {
    const refusal = reasonFor(this.#script.refuseEvents, event) ?? this.#loginMissing(client) ?? this.#refuseHaste();
    if (refusal) return refusal;
    if (!hasValidSignature(event)) return 'invalid: wrong id or signature';
    const offence = this.#store.get(event.id) ? undefined : this.rules?.refuseEvent(event, client.logins);
    if (offence || this.#script.forget) return offence;
    const fault = this.#take(event);
    if (fault === undefined) this.rules?.follow(event);
    return fault;
  }

  #refuseHaste(): string | undefined {
    const { pace } = this.#script;
    if (!pace) return undefined;
    if (Date.now() >= this.#span.endsMs) this.#span = { endsMs: Date.now() + pace.ms, taken: 0 };
    return ++this.#span.taken > pace.events ? 'rate-limited: slow down' : undefined;
  }

  #refuseRequestHaste(client: Client): string | undefined {
    const { requestsPerMinute = Infinity } = this.#script;
    const nowMs = Date.now();
    client.requestTimesMs = client.requestTimesMs.filter((ms) => ms > nowMs - 60_000);
    if (client.requestTimesMs.length >= requestsPerMinute) return 'rate-limited: slow down';
    client.requestTimesMs.push(nowMs);
    return undefined;
  }

  #take(event: NostrEvent): string | undefined {
    const refusal = this.#store.add(event, nowSecs());
    if (refusal) return refusal;
    for (const client of this.#clients) {
      if (!this.#mayRead(client, event)) continue;
      for (const [id, matchers] of client.requests) {
        if (matchers.some((matches) => matches(event))) this.#send(client, ['EVENT', id, event]);
      }
    }
    return undefined;
  }

  /** Sends the stored events, then keeps the request open for new ones. */
  async #request(client: Client, id: string, filters: readonly unknown[]): Promise<void> {
    client.requests.delete(id);
    if (id.length > 64 || filters.length === 0 || !filters.every(isFilter)) {
      this.#send(client, ['CLOSED', id, 'invalid: malformed request']);
      return;
    }
    const held = this.#script.holdRequests?.(filters);
    if (held) await held;
    const refusal =
      reasonFor(this.#script.closeRequests, filters) ??
      this.#loginMissing(client) ??
      this.#refuseRequestHaste(client) ??
      this.rules?.refuseRequest(filters, client.logins);
    if (refusal) {
      this.#send(client, ['CLOSED', id, refusal]);
      return;
    }
    for (const text of this.#script.junk ?? []) this.#sendText(client, text.replaceAll('$ID', id));
    const all = this.#store.query(filters, this.#maxEvents, nowSecs(), (event) => this.#mayRead(client, event));
    const found = this.#script.sharesLimit ? all.slice(0, this.#maxEvents) : all;
    const passing = this.rules?.passingEvents?.(filters, client.logins) ?? [];
    if (this.#script.answerMs) await sleep(this.#script.answerMs);
    for (const event of [...found, ...passing]) this.#send(client, ['EVENT', id, event]);
    this.#send(client, ['EOSE', id]);
    client.requests.set(id, filters.map(compileFilter));
  }

  #loginMissing(client: Client): string | undefined {
    if (this.#script.login !== 'everyone' || client.logins.size > 0) return undefined;
    this.#askForLogin(client);
    return 'auth-required: log in first';
  }

  #askForLogin(client: Client): void {
    if (client.challenged) return;
    client.challenged = true;
    this.#send(client, ['AUTH', client.challenge]);
  }

  #mayRead({ logins }: Client, event: NostrEvent): boolean {
    if (this.rules && !this.rules.mayRead(event, logins)) return false;
    if (this.#script.login !== 'streams' || !WRAP_KINDS.has(event.kind)) return true;
    return logins.has(event.pubkey) || recipientsOf(event).some((recipient) => logins.has(recipient));
  }

  get #maxEvents(): number {
    return this.#script.maxEvents ?? DEFAULT_MAX_EVENTS;
  }

  #send(client: Client, frame: ClientFrame): void {
    const isEvent = frame[0] === 'EVENT';
    this.#sendText(client, JSON.stringify(frame), isEvent);
  }

  #sendText(client: Client, text: string, isEvent = false): void {
    const { silent, delayMs, cutAfter } = this.#script;
    const write = () => {
      if (client.socket.readyState !== client.socket.OPEN) return;
      if (cutAfter !== undefined && client.eventsSent >= cutAfter) return;
      if (isEvent) client.eventsSent++;
      const isLast = client.eventsSent === cutAfter;
      // Closes the socket only after the last event has been sent, so that it arrives.
      client.socket.send(text, () => {
        if (isLast) client.socket.terminate();
      });
    };
    if (silent) return;
    if (delayMs) setTimeout(write, delayMs);
    else write();
  }
}

const nowSecs = (): number => Math.floor(Date.now() / 1000);

const reasonFor = <Subject>(
  refusal: string | ((subject: Subject) => string | undefined) | undefined,
  subject: Subject,
): string | undefined => (typeof refusal === 'function' ? refusal(subject) : refusal);
