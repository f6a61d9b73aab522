import { steadyMs } from '../clock.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayClient, RelayMessage, RequestOptions } from '../contracts/relay.ts';
import { abortable } from './abortable.ts';
import { wasAskedFor } from './filter-limit.ts';
import { MessageQueue } from './message-queue.ts';
import { newestEditions } from './newest-editions.ts';
import { BoundedSet } from '../bounded-set.ts';
import type { RelayFrame } from './relay-frames.ts';
import { RelayLink, type OpenSocket } from './relay-link.ts';
import { collectUntilEose } from './relay-set-query.ts';
import { VerifyingInbox, type VerifyingInboxOptions } from './verifying-inbox.ts';

export interface RelayConnectionOptions extends VerifyingInboxOptions {
  readonly openSocket?: OpenSocket;
  /** Answers a challenge with any number of `logIn` calls, and settles when no further one will follow. */
  readonly answerChallenge?: (challenge: string) => Promise<unknown>;
  /** A request leaves only after this promise, for instance because its answer would be empty before a login. */
  readonly holdRequest?: (filters: readonly NostrFilter[]) => Promise<void> | undefined;
  /** The socket has opened, and nothing has been sent on it. */
  readonly onOpen?: () => void;
  /** Unanswered events have been sent again; the open requests follow. */
  readonly onReady?: () => void;
  /** The socket has closed, or could not be opened. */
  readonly onClose?: () => void;
  readonly onLoginAnswer?: (eventId: string, accepted: boolean, message: string) => void;
}

/** Something sent that the relay may refuse until somebody logs in, or never answer. */
interface Sent {
  /** By the device's clock; undefined while it has not left. */
  sentMs?: number;
  /** How many logins the relay had accepted when this left. */
  loginsBefore: number;
  /** Set while it waits for a further login. */
  refusal?: string;
}

interface OpenRequest extends Sent {
  readonly filters: readonly NostrFilter[];
  readonly messages: MessageQueue<RelayMessage>;
  /** An answer that was cut off is asked for again from its start, and what has been handed on comes again. */
  readonly handedOn: BoundedSet<string>;
  /** Its name on the current socket; a new one each time it is sent, so that late frames don't count. */
  wireId: string;
  /** All stored events have come. */
  isLive: boolean;
  cuts: number;
}

interface UnansweredEvent extends Sent {
  readonly event: NostrEvent;
  readonly answer: Promise<void>;
  readonly accept: () => void;
  readonly reject: (reason: Error) => void;
  waiting: number;
}

/** What has happened with logins on one socket. */
interface Session {
  challenge?: string;
  readonly unanswered: Set<string>;
  accepted: number;
  /** Challenges still being answered. */
  underway: number;
}

const newSession = (): Session => ({ unanswered: new Set(), accepted: 0, underway: 0 });

/** A relay that cuts its answer this often has no more to give. */
const MAX_CUTS = 3;
const MAX_HANDED_ON = 5_000;
const LOGIN_WANTED = 'auth-required:';
/** A relay that has said nothing for this long since it was asked is no longer there. */
const DEAD_MS = 7_000;

/**
 * One relay. It connects when first asked for something. After a lost socket it sends again what was underway; a relay
 * that can't be reached fails what waits for it. Without options it never logs in and checks every signature.
 */
export class RelayConnection implements RelayClient {
  readonly url: string;
  readonly #options: RelayConnectionOptions;
  readonly #link: RelayLink;
  readonly #inbox: VerifyingInbox;
  readonly #requests = new Set<OpenRequest>();
  readonly #events = new Map<string, UnansweredEvent>();
  #session = newSession();
  #requestCount = 0;

  constructor(url: string, options: RelayConnectionOptions = {}) {
    this.url = url;
    this.#options = options;
    this.#inbox = new VerifyingInbox((frame) => this.#receive(frame), options);
    this.#link = new RelayLink(
      url,
      {
        onOpen: () => this.#resume(),
        onFrame: (frame) => this.#inbox.push(frame),
        onLost: (wasOpen) => this.#interrupt(wasOpen),
        isWanted: () => this.#requests.size > 0 || this.#events.size > 0,
      },
      options.openSocket,
    );
  }

  /** The last challenge on the current socket. */
  get challenge(): string | undefined {
    return this.#session.challenge;
  }

  /** Logins have been asked for or sent, and not all of them are answered. */
  get isLoggingIn(): boolean {
    return this.#session.underway > 0 || this.#session.unanswered.size > 0;
  }

  /** For how long the current socket has been open. */
  get openForMs(): number {
    return this.#link.openForMs;
  }

  /** How many events have been sent and not answered. */
  get unansweredCount(): number {
    return this.#events.size;
  }

  async query(filters: readonly NostrFilter[], { signal }: RequestOptions = {}): Promise<NostrEvent[]> {
    return newestEditions(await collectUntilEose(this, filters, { signal }));
  }

  queryStrict(filters: readonly NostrFilter[], { signal }: RequestOptions = {}): Promise<NostrEvent[]> {
    return collectUntilEose(this, filters, { signal });
  }

  async *req(filters: readonly NostrFilter[], { signal }: RequestOptions = {}): AsyncGenerator<RelayMessage, void> {
    if (signal?.aborted) return;
    const request: OpenRequest = {
      filters,
      messages: new MessageQueue(),
      handedOn: new BoundedSet<string>(MAX_HANDED_ON),
      wireId: '',
      isLive: false,
      cuts: 0,
      loginsBefore: 0,
    };
    const end = () => {
      this.#endRequest(request);
      this.#replaceDeadSocket(request);
    };
    signal?.addEventListener('abort', end, { once: true });
    this.#requests.add(request);
    if (this.#link.isOpen) void this.#sendRequest(request);
    else this.#link.connect();
    try {
      yield* request.messages.read();
    } finally {
      signal?.removeEventListener('abort', end);
      end();
    }
  }

  async event(event: NostrEvent, { signal }: RequestOptions = {}): Promise<void> {
    signal?.throwIfAborted();
    const sent = this.#events.get(event.id) ?? this.#submit(event);
    sent.waiting++;
    try {
      await abortable(sent.answer, signal);
    } catch (error) {
      this.#replaceDeadSocket(sent);
      throw error;
    } finally {
      sent.waiting--;
      if (sent.waiting === 0 && this.#events.get(event.id) === sent) this.#events.delete(event.id);
    }
  }

  /** Sends a signed login (NIP-42). */
  logIn(event: NostrEvent): void {
    this.#session.unanswered.add(event.id);
    this.#link.send(['AUTH', event]);
  }

  /** What the relay refused for want of a login waits until `work` has settled, however many logins come of it. */
  expectLogins(work: Promise<unknown>): void {
    const session = this.#session;
    session.underway++;
    void Promise.allSettled([work]).then(() => {
      session.underway--;
      if (session === this.#session) this.#retryRefused();
    });
  }

  /** Connects if there is no socket. */
  wake(): void {
    this.#link.connect();
  }

  /** Replaces the socket. */
  reconnect(): void {
    this.#link.reconnect();
  }

  async close(): Promise<void> {
    this.#link.close();
    const reason = new Error(`The connection to ${this.url} was closed`);
    this.#failRequests(reason, () => true);
    this.#failEvents(reason);
  }

  #submit(event: NostrEvent): UnansweredEvent {
    let settle: Pick<UnansweredEvent, 'accept' | 'reject'> | undefined;
    const answer = new Promise<void>((accept, reject) => {
      settle = { accept, reject };
    });
    const sent = { event, answer, waiting: 0, loginsBefore: 0, ...settle! };
    this.#events.set(event.id, sent);
    if (this.#link.isOpen) {
      this.#sendEvent(sent);
      // Once for each event: it goes out again on the next socket, and a slow relay has to get the time to answer there.
      setTimeout(() => this.#events.has(event.id) && this.#replaceDeadSocket(sent), DEAD_MS + 50);
    } else {
      this.#link.connect();
    }
    return sent;
  }

  #sendEvent(sent: UnansweredEvent): void {
    sent.refusal = undefined;
    sent.loginsBefore = this.#session.accepted;
    sent.sentMs = steadyMs();
    this.#link.send(['EVENT', sent.event]);
  }

  async #sendRequest(request: OpenRequest): Promise<void> {
    const wireId = String(++this.#requestCount);
    request.wireId = wireId;
    request.refusal = undefined;
    const hold = this.#options.holdRequest?.(request.filters);
    if (hold) await hold;
    if (request.wireId !== wireId || !this.#requests.has(request)) return;
    request.loginsBefore = this.#session.accepted;
    request.sentMs = steadyMs();
    this.#link.send(['REQ', wireId, ...request.filters]);
  }

  #endRequest(request: OpenRequest): void {
    if (!this.#requests.delete(request)) return;
    request.messages.finish();
    if (request.wireId) this.#link.send(['CLOSE', request.wireId]);
  }

  #resume(): void {
    this.#session = newSession();
    this.#options.onOpen?.();
    for (const sent of this.#events.values()) this.#sendEvent(sent);
    this.#options.onReady?.();
    for (const request of this.#requests) {
      if (!request.wireId) void this.#sendRequest(request);
    }
  }

  /** Networks lose connections without telling; then nobody but an unanswered caller can notice. */
  #replaceDeadSocket({ sentMs }: Sent): void {
    if (sentMs === undefined || this.#link.openForMs < DEAD_MS) return;
    if (this.#link.heardMs < sentMs && steadyMs() - sentMs >= DEAD_MS) this.#link.reconnect();
  }

  #interrupt(wasOpen: boolean): void {
    this.#session = newSession();
    for (const request of this.#requests) {
      request.wireId = '';
      request.refusal = undefined;
      request.sentMs = undefined;
      request.cuts++;
    }
    this.#options.onClose?.();
    if (wasOpen) {
      this.#failRequests(
        new Error(`${this.url} cut off its answer`),
        ({ isLive, cuts }) => !isLive && cuts >= MAX_CUTS,
      );
    } else {
      // A request that had all stored events only waits for what is new, and can wait for the relay too.
      const reason = new Error(`${this.url} can't be reached`);
      this.#failRequests(reason, ({ isLive }) => !isLive);
      this.#failEvents(reason);
    }
  }

  #failRequests(reason: Error, isLost: (request: OpenRequest) => boolean): void {
    for (const request of [...this.#requests].filter(isLost)) {
      this.#requests.delete(request);
      request.messages.finish(reason);
    }
  }

  #failEvents(reason: Error): void {
    for (const sent of this.#events.values()) sent.reject(reason);
    this.#events.clear();
  }

  #receive(frame: RelayFrame): void {
    switch (frame[0]) {
      case 'EVENT':
      case 'EOSE':
      case 'CLOSED': {
        const request = [...this.#requests].find(({ wireId }) => wireId === frame[1]);
        if (request) this.#handOn(request, frame);
        return;
      }
      case 'OK':
        this.#receiveAnswer(frame[1], frame[2], frame[3]);
        return;
      case 'AUTH':
        this.#session.challenge = frame[1];
        if (this.#options.answerChallenge) this.expectLogins(this.#options.answerChallenge(frame[1]));
        return;
      case 'NOTICE':
      case 'COUNT':
    }
  }

  #handOn(request: OpenRequest, message: RelayMessage): void {
    switch (message[0]) {
      case 'EVENT': {
        const event = message[2];
        if (!wasAskedFor(event, request.filters) || !request.handedOn.addNew(event.id)) return;
        request.messages.push(message);
        return;
      }
      case 'EOSE':
        request.isLive = true;
        request.messages.push(message);
        return;
      case 'CLOSED':
        if (this.#wantsLogin(message[2])) this.#waitForLogin(request, message[2]);
        else this.#closeRequest(request, message[2]);
    }
  }

  #receiveAnswer(eventId: string, accepted: boolean, message: string): void {
    if (this.#session.unanswered.delete(eventId)) {
      if (accepted) this.#session.accepted++;
      this.#options.onLoginAnswer?.(eventId, accepted, message);
      this.#retryRefused();
      return;
    }
    const sent = this.#events.get(eventId);
    if (!sent) return;
    if (!accepted && this.#wantsLogin(message)) {
      this.#waitForLogin(sent, message);
      return;
    }
    this.#events.delete(eventId);
    // Some relays refuse what they have already, such as what was sent again after a lost socket.
    if (accepted || message.startsWith('duplicate:')) sent.accept();
    else sent.reject(refusalOf(message));
  }

  #wantsLogin(refusal: string): boolean {
    return this.#options.answerChallenge !== undefined && refusal.startsWith(LOGIN_WANTED);
  }

  /** Many relays refuse first and ask for a login afterwards, so what they refuse for that gets another try. */
  #waitForLogin(sent: Sent, refusal: string): void {
    sent.refusal = refusal;
    this.#retryRefused();
  }

  #retryRefused(): void {
    const { challenge, unanswered, accepted, underway } = this.#session;
    if (unanswered.size > 0) return;
    const isOver = challenge !== undefined && underway === 0;
    for (const request of this.#requests) {
      if (request.refusal === undefined) continue;
      if (request.loginsBefore < accepted) void this.#sendRequest(request);
      else if (isOver) this.#closeRequest(request, request.refusal);
    }
    for (const [id, sent] of this.#events) {
      if (sent.refusal === undefined) continue;
      if (sent.loginsBefore < accepted) {
        this.#sendEvent(sent);
      } else if (isOver) {
        this.#events.delete(id);
        sent.reject(refusalOf(sent.refusal));
      }
    }
  }

  #closeRequest(request: OpenRequest, reason: string): void {
    request.messages.push(['CLOSED', request.wireId, reason]);
    request.wireId = ''; // the relay knows it no more
    this.#endRequest(request);
  }
}

/** Callers read the relay's own words. */
const refusalOf = (message: string): Error => new Error(message || 'The relay refused the event');
