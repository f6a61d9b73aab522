import { steadyMs } from '../clock.ts';
import { HIDDEN_REASON } from '../contracts/errors.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayClient, RelayMessage, RequestOptions, RequestTurn } from '../contracts/relay.ts';
import { abortable } from './abortable.ts';
import { wasAskedFor } from './filter-limit.ts';
import { MessageQueue } from './message-queue.ts';
import { newestEditions } from './newest-editions.ts';
import { BoundedSet } from '../bounded-set.ts';
import { isEphemeralKind } from '../nostr/kinds.ts';
import { lazyModule } from '../waves.ts';
import { refusalKindOf } from './refusal-kind.ts';
import { type RelayFrame, WRAP_KINDS } from './relay-frames.ts';
import { RelayLink, type OpenSocket } from './relay-link.ts';
import { RelayAwayError, RelayRefusalError, relayRejectionText } from './relay-rejection-text.ts';
import { collectUntilEose } from './relay-set-query.ts';
import { RequestTurns, type TurnRequest } from './request-turns.ts';
import { noteSizeRefusal } from './size-refusal.ts';
import type { AnswerFacts, AnswerVerdict } from './types.ts';
import { UnansweredLogins } from './unanswered-logins.ts';
import { VerifyingInbox, type VerifyingInboxOptions } from './verifying-inbox.ts';

export interface RelayConnectionOptions extends Omit<VerifyingInboxOptions, 'skipIds' | 'onForged'> {
  readonly openSocket?: OpenSocket;
  /** Answers a challenge with any number of `logIn` calls. Settles when no more will follow. */
  readonly answerChallenge?: (challenge: string) => Promise<unknown>;
  /** Signs an anonymous login, for relays that let nobody read without one. */
  readonly signAsNobody?: (challenge: string) => NostrEvent | undefined;
  /** Delays a request until the promise resolves, for example because the answer would be empty before a login. */
  readonly holdRequest?: (filters: readonly NostrFilter[], turn?: RequestTurn) => Promise<void> | undefined;
  /** The public keys without whose logins the relay may hide what matches. */
  readonly lackedLogins?: (filters: readonly NostrFilter[]) => readonly string[];
  /** Called when a relay has answered a request that lacked logins. */
  readonly judgeAnswer?: (answer: AnswerFacts) => AnswerVerdict;
  /** Called with events that relays may hide until a login. */
  readonly onWrap?: (event: NostrEvent) => void;
  /** The socket has opened, and nothing has been sent yet. */
  readonly onOpen?: () => void;
  /** Unanswered events have been sent again. The open requests follow. */
  readonly onReady?: () => void;
  /** The socket has closed, or could not be opened. */
  readonly onClose?: () => void;
  /** `isSilent`: the relay hasn't answered, and the login only counts as accepted. Its answer may still follow. */
  readonly onLoginAnswer?: (eventId: string, accepted: boolean, message: string, isSilent: boolean) => void;
}

type EventMessage = Extract<RelayMessage, readonly ['EVENT', ...unknown[]]>;

/** A sent frame that the relay may refuse until a login, or never answer. */
interface Sent {
  /** On the steady clock; undefined until it is sent. */
  sentMs?: number;
  /** How many logins the relay had accepted when this was sent. */
  loginsBefore: number;
  /** The refusal, while this waits for another login. */
  refusal?: string;
}

interface OpenRequest extends Sent, TurnRequest {
  /** Starts the time-out, or starts it again. */
  readonly startTimeout: () => void;
  readonly stopTimeout: () => void;
  readonly checksIds: boolean | undefined;
  /** Every received event restarts the time-out. */
  readonly isTimedBySilence: boolean;
  readonly messages: MessageQueue<RelayMessage>;
  /**
   * Ids already passed to the reader. An interrupted request is sent again, and its answer then starts from the
   * beginning.
   */
  readonly handedOn: BoundedSet<string>;
  /** New for each time the request is sent; absent while the current socket doesn't know the request. */
  attempt?: symbol | undefined;
  isLive: boolean;
  /** The logins that it lacked when it was last sent. */
  lacked: readonly string[];
  isEmpty: boolean;
  /** The end of an answer that may be incomplete, until the logins are settled. */
  unclear?: { readonly message: RelayMessage; readonly sinceMs: number } | undefined;
  cuts: number;
  /** How many times the relay has refused it on this socket, because of its rate limit or for lack of a login. */
  delays: number;
}

interface UnansweredEvent extends Sent {
  readonly event: NostrEvent;
  readonly answer: Promise<void>;
  readonly accept: () => void;
  readonly reject: (reason: Error) => void;
  waiting: number;
}

/** The state of the logins on one socket. */
interface Session {
  challenge?: string;
  accepted: number;
  /** Challenges that are still being answered. */
  underway: number;
  /** Whether an anonymous login was sent. */
  isNobodys: boolean;
  silenceTimer?: ReturnType<typeof setTimeout>;
}

const newSession = (): Session => ({ accepted: 0, underway: 0, isNobodys: false });

/** Longer requests are split. */
const LONG_CHARS = 60_000;
const loadParts = lazyModule('following', () => import('./request-parts.ts'));

/** A request that was interrupted this often is given up: the relay has no more to give. */
const MAX_CUTS = 3;
/** Each attempt has the whole time-out, unless the relay has refused the request this often. */
const MAX_DELAYS = 10;
const MAX_HANDED_ON = 5_000;
const NOBODY: readonly string[] = [];
const LOGIN_WANTED = 'auth-required:';
/** Many relays don't acknowledge ephemeral events, so after this time they count as accepted. */
const PASSING_MS = 2_500;
/** A relay that has sent nothing for this long after a request is considered dead. */
const DEAD_MS = 7_000;

/**
 * The connection to one relay. It connects on first use. After losing the socket it sends unanswered requests and
 * events again; if the relay can't be reached, waiting calls fail. Without options it never logs in and verifies every
 * signature.
 */
export class RelayConnection implements RelayClient {
  readonly url: string;
  readonly #options: RelayConnectionOptions;
  readonly #link: RelayLink;
  readonly #inbox: VerifyingInbox;
  readonly #requests = new Set<OpenRequest>();
  readonly #events = new Map<string, UnansweredEvent>();
  readonly #logins: UnansweredLogins;
  readonly #turns: RequestTurns<OpenRequest>;
  #session = newSession();

  constructor(url: string, options: RelayConnectionOptions = {}) {
    this.url = url;
    this.#options = options;
    this.#logins = new UnansweredLogins(url);
    this.#inbox = new VerifyingInbox((frame) => this.#receive(frame), {
      ...options,
      onForged: (event) => this.#noteJunk(event),
      skipIds: (name) => this.#turns.areAll(name, ({ checksIds }) => checksIds === true),
    });
    this.#link = new RelayLink(
      url,
      {
        onOpen: () => this.#resume(),
        expects: (subscriptionId, chars) => this.#expects(subscriptionId, chars),
        onFrame: (frame) => {
          this.#turns.heard();
          this.#inbox.push(frame);
        },
        onLost: (wasOpen) => this.#interrupt(wasOpen),
        isWanted: () => this.#requests.size > 0 || this.#events.size > 0,
      },
      options.openSocket,
    );
    this.#turns = new RequestTurns({
      send: (frame) => this.#link.send(frame),
      onSent: (request) => {
        request.loginsBefore = this.#session.accepted;
        request.lacked = this.#options.lackedLogins?.(request.filters) ?? NOBODY;
        request.isEmpty = true;
        request.unclear = undefined;
        request.sentMs = steadyMs();
        if (request.delays < MAX_DELAYS) request.startTimeout();
      },
      onSilent: (request) => {
        this.#replaceDeadSocket(request);
        if (this.#link.isOpen) void this.#sendRequest(request);
      },
    });
  }

  /** The latest challenge on the current socket. */
  get challenge(): string | undefined {
    return this.#session.challenge;
  }

  /** Whether logins are being prepared or still unanswered. */
  get isLoggingIn(): boolean {
    return this.#session.underway > 0 || this.#logins.size > 0;
  }

  /** Whether the socket has an anonymous login. Many relays accept only one login per socket. */
  get isNobodys(): boolean {
    return this.#session.isNobodys;
  }

  get heardMs(): number {
    return this.#link.heardMs;
  }

  /** Whether the relay has accepted any login on this socket. */
  get isLoggedIn(): boolean {
    return this.#session.accepted > 0;
  }

  /** For how long the current socket has been open. */
  get openForMs(): number {
    return this.#link.openForMs;
  }

  /** The number of sent events without an answer. */
  get unansweredCount(): number {
    return this.#events.size;
  }

  async query(filters: readonly NostrFilter[], options?: RequestOptions): Promise<NostrEvent[]> {
    return newestEditions(await collectUntilEose(this, filters, options));
  }

  queryStrict(filters: readonly NostrFilter[], options?: RequestOptions): Promise<NostrEvent[]> {
    return collectUntilEose(this, filters, options);
  }

  async *req(filters: readonly NostrFilter[], options: RequestOptions = {}): AsyncGenerator<RelayMessage, void> {
    if (charsOf(filters) < LONG_CHARS) return yield* this.#request(filters, options);
    const { askInParts } = await loadParts();
    return yield* askInParts(filters, (part, ended) => {
      const signal = options.signal ? AbortSignal.any([options.signal, ended]) : ended;
      return this.#request(part, { ...options, signal });
    });
  }

  async *#request(filters: readonly NostrFilter[], options: RequestOptions): AsyncGenerator<RelayMessage, void> {
    const { signal, silentMs, turn, accepts, checksIds, isLasting, isUrgent, timeoutMs = silentMs } = options;
    if (signal?.aborted) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const giveUp = () => {
      if (!request.isLive) request.messages.finish(new Error(`${this.url} did not answer in time`));
    };
    const request: OpenRequest = {
      filters,
      turn,
      accepts,
      isLasting,
      isUrgent,
      checksIds,
      isTimedBySilence: silentMs !== undefined,
      startTimeout() {
        clearTimeout(timer);
        if (timeoutMs && !this.isLive) timer = setTimeout(giveUp, timeoutMs);
      },
      stopTimeout: () => clearTimeout(timer),
      messages: new MessageQueue(),
      handedOn: new BoundedSet<string>(MAX_HANDED_ON),
      isLive: false,
      lacked: NOBODY,
      isEmpty: true,
      cuts: 0,
      delays: 0,
      loginsBefore: 0,
    };
    const end = () => {
      clearTimeout(timer);
      this.#endRequest(request);
      this.#replaceDeadSocket(request);
    };
    signal?.addEventListener('abort', end, { once: true });
    this.#requests.add(request);
    if (this.#link.isOpen) {
      void this.#sendRequest(request);
    } else {
      // A relay that can't be reached is given up after the same time as one that doesn't answer.
      request.startTimeout();
      this.#link.connect();
    }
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
    const session = this.#session;
    this.#logins.add(event.id);
    this.#link.send(['AUTH', event]);
    session.silenceTimer ??= setTimeout(() => {
      session.silenceTimer = undefined;
      this.#passSilentLogins();
      if (this.#logins.size === 0) return;
      // If nothing else has been sent since the login, only the waiting requests can show whether it was accepted, so
      // they are sent again.
      for (const request of this.#requests) {
        if (request.refusal !== undefined || request.unclear) void this.#sendRequest(request);
      }
      // The relay may never answer some of the logins, and the user's messages shouldn't wait for all of them.
      for (const sent of this.#events.values()) {
        if (sent.refusal !== undefined && sent.loginsBefore < session.accepted) this.#sendEvent(sent);
      }
    }, this.#logins.patienceMs);
  }

  /** Requests and events refused for lack of a login wait until `work` has settled, however many logins it sends. */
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
    this.#beginSession();
    this.#turns.reset();
    const reason = new RelayAwayError(`The connection to ${this.url} was closed`);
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
      // Only once per event: on the next socket it is sent again, and a slow relay needs time to answer there.
      setTimeout(() => {
        if (this.#events.has(event.id) || isEphemeralKind(event.kind)) this.#replaceDeadSocket(sent);
      }, DEAD_MS + 50);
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
    if (!isEphemeralKind(sent.event.kind)) return;
    setTimeout(() => {
      if (this.#events.get(sent.event.id) === sent && sent.refusal === undefined) this.#acceptEvent(sent);
    }, PASSING_MS);
  }

  #acceptEvent(sent: UnansweredEvent): void {
    this.#events.delete(sent.event.id);
    sent.accept();
  }

  #refuseEvent(sent: UnansweredEvent, reason: string): void {
    this.#events.delete(sent.event.id);
    const refusal = new RelayRefusalError(reason || relayRejectionText(undefined));
    if (refusal.kind === 'size') noteSizeRefusal(this.url, charsOf(['EVENT', sent.event]));
    sent.reject(refusal);
  }

  async #sendRequest(request: OpenRequest): Promise<void> {
    const attempt = Symbol('attempt');
    request.attempt = attempt;
    request.refusal = undefined;
    request.unclear = undefined;
    const hold = this.#options.holdRequest?.(request.filters, request.turn);
    if (hold) await hold;
    if (request.attempt === attempt && this.#requests.has(request)) this.#turns.add(request);
  }

  #endRequest(request: OpenRequest): void {
    if (!this.#requests.delete(request)) return;
    request.messages.finish();
    this.#turns.remove(request);
  }

  #resume(): void {
    this.#beginSession();
    this.#options.onOpen?.();
    for (const sent of this.#events.values()) this.#sendEvent(sent);
    this.#options.onReady?.();
    for (const request of this.#requests) {
      if (request.attempt) continue;
      // So far the time-out was for connecting. The relay's own time begins when the request is sent.
      request.stopTimeout();
      void this.#sendRequest(request);
    }
  }

  /** Connections can die unnoticed. Then the only sign is a missing answer. */
  #replaceDeadSocket({ sentMs }: Sent): void {
    if (sentMs === undefined || this.#link.openForMs < DEAD_MS) return;
    const silentMs = steadyMs() - Math.max(sentMs, this.#turns.readsOnMs);
    if (this.#link.heardMs < sentMs && silentMs >= DEAD_MS) this.#link.reconnect();
  }

  #beginSession(): void {
    clearTimeout(this.#session.silenceTimer);
    this.#session = newSession();
    this.#logins.forgetSocket();
  }

  #interrupt(wasOpen: boolean): void {
    this.#beginSession();
    this.#turns.reset();
    for (const request of this.#requests) {
      request.attempt = undefined;
      request.refusal = undefined;
      request.unclear = undefined;
      request.sentMs = undefined;
      request.delays = 0;
      request.cuts++;
    }
    this.#options.onClose?.();
    if (wasOpen) {
      this.#failRequests(
        new Error(`${this.url} cut off its answer`),
        ({ isLive, cuts }) => !isLive && cuts >= MAX_CUTS,
      );
    } else {
      // A live request has all stored events and only waits for new ones, so it can wait for the relay too.
      const reason = new RelayAwayError(`${this.url} can't be reached`);
      this.#failRequests(reason, ({ isLive }) => !isLive);
      this.#failEvents(reason);
    }
  }

  #failRequests(reason: Error, isLost: (request: OpenRequest) => boolean): void {
    for (const request of [...this.#requests].filter(isLost)) {
      request.messages.finish(reason);
      this.#endRequest(request);
    }
  }

  #failEvents(reason: Error): void {
    for (const sent of this.#events.values()) sent.reject(reason);
    this.#events.clear();
  }

  #receive(frame: RelayFrame): void {
    switch (frame[0]) {
      case 'EVENT': {
        const requests = this.#turns.answered(frame[1]);
        const takers = requests.filter((request) => this.#takeEvent(request, frame));
        if (takers.length === 0 && this.#turns.isUnasked(frame[1], frame[2])) this.#noteJunk(frame[2]);
        return;
      }
      case 'EOSE':
        for (const request of this.#turns.answered(frame[1])) this.#handOn(request, frame);
        return;
      case 'CLOSED':
        for (const request of this.#turns.closed(frame[1])) this.#handOn(request, frame);
        return;
      case 'OK':
        this.#receiveAnswer(frame[1], frame[2], frame[3]);
        return;
      case 'AUTH':
        this.#session.challenge = frame[1];
        if (this.#options.answerChallenge) this.expectLogins(this.#options.answerChallenge(frame[1]));
        return;
      case 'NOTICE':
        // If its code can't be loaded, the relay just doesn't answer.
        if (refusalKindOf(frame[1]) === 'size') this.#refuseLargest(frame[1]).catch(() => {});
        return;
      case 'COUNT':
    }
  }

  #expects(subscriptionId: string, chars: number): boolean {
    const arrival = this.#turns.weigh(subscriptionId, chars);
    if (arrival === 'awaited') return true;
    this.#turns.heard();
    if (arrival === 'late') return false;
    // Any user of an honest relay can store an event that is too long, and link to it. So it counts no more than what the
    // relay has sent before it.
    const junkChars = Math.min(chars, this.#turns.acceptedChars(subscriptionId) ?? chars);
    // Without this event the answer has a gap, and readers would take it for complete.
    const requests = this.#turns.answered(subscriptionId);
    this.#failRequests(new Error(`${this.url} sends more than was requested`), (each) => requests.includes(each));
    this.#link.noteJunk(junkChars);
    return false;
  }

  #noteJunk(event: NostrEvent): void {
    this.#link.noteJunk(charsOf([event]));
  }

  /** Returns whether the request has asked for the event. */
  #takeEvent(request: OpenRequest, message: EventMessage): boolean {
    const event = message[2];
    if (!wasAskedFor(event, request.filters)) return false;
    request.isEmpty = false;
    if (!request.handedOn.addNew(event.id)) return true;
    if (WRAP_KINDS.has(event.kind)) this.#options.onWrap?.(event);
    if (request.isTimedBySilence) request.startTimeout();
    request.messages.push(message);
    return true;
  }

  #handOn(request: OpenRequest, message: Exclude<RelayMessage, EventMessage>): void {
    switch (message[0]) {
      case 'EOSE':
        this.#noteRead(request);
        this.#finishAnswer(request, message);
        return;
      case 'CLOSED':
        if (message[2].startsWith('rate-limited:')) {
          this.#turns.slowDown();
          if (++request.delays < MAX_DELAYS) request.stopTimeout();
          void this.#sendRequest(request);
        } else if (this.#wantsLogin(message[2])) this.#waitForLogin(request, message[2]);
        else this.#closeRequest(request, message[2]);
    }
  }

  /** Readers only get complete answers, and are told what may be missing. */
  #finishAnswer(request: OpenRequest, message: RelayMessage, sinceMs = steadyMs()): void {
    const verdict = this.#judge(request, steadyMs() - sinceMs);
    request.unclear = undefined;
    if (verdict.status === 'outdated') {
      void this.#sendRequest(request);
    } else if (verdict.status === 'unclear') {
      const unclear = (request.unclear = { message, sinceMs });
      setTimeout(() => request.unclear === unclear && this.#reviewAnswer(request), verdict.waitMs);
    } else if (verdict.status === 'hidden' && verdict.isAll && request.isEmpty && !isLasting(request)) {
      this.#refuseRequest(request, HIDDEN_REASON);
    } else {
      request.isLive = true;
      request.messages.push(verdict.status === 'hidden' ? ['EOSE', message[1], verdict.pubkeys] : message);
    }
  }

  #judge(request: OpenRequest, ageMs: number): AnswerVerdict {
    const { filters, isEmpty, lacked, loginsBefore } = request;
    if (lacked.length === 0 || !this.#options.judgeAnswer) return { status: 'whole' };
    const hasNewLogin = this.#session.accepted > loginsBefore;
    return this.#options.judgeAnswer({ filters, lacked, hasNewLogin, isEmpty, isLasting: isLasting(request), ageMs });
  }

  #reviewAnswer(request: OpenRequest): void {
    const { unclear } = request;
    if (unclear && this.#requests.has(request)) this.#finishAnswer(request, unclear.message, unclear.sinceMs);
  }

  /** Call it when more is known about what the relay hides. */
  reviewAnswers(): void {
    for (const request of this.#requests) this.#reviewAnswer(request);
  }

  #receiveAnswer(eventId: string, accepted: boolean, message: string): void {
    if (this.#logins.noteAnswer(eventId, accepted)) {
      this.#endLogin(eventId, accepted, message);
      return;
    }
    const sent = this.#events.get(eventId);
    if (!sent) return;
    if (!accepted && this.#wantsLogin(message)) {
      this.#waitForLogin(sent, message);
      return;
    }
    this.#noteRead(sent);
    // Some relays refuse events that they already have, such as those sent again after a lost socket.
    if (accepted || message.startsWith('duplicate:')) this.#acceptEvent(sent);
    else this.#refuseEvent(sent, message);
  }

  #endLogin(eventId: string, accepted: boolean, message = '', isSilent = false): void {
    if (accepted) this.#session.accepted++;
    this.#options.onLoginAnswer?.(eventId, accepted, message, isSilent);
    this.reviewAnswers();
    this.#retryRefused();
  }

  #noteRead({ sentMs = -Infinity }: Sent): void {
    if (this.#logins.size === 0) return;
    this.#logins.noteRead(sentMs);
    this.#passSilentLogins();
  }

  #passSilentLogins(): void {
    for (const eventId of this.#logins.takeSilent()) this.#endLogin(eventId, true, '', true);
  }

  #wantsLogin(refusal: string): boolean {
    return this.#options.answerChallenge !== undefined && refusal.startsWith(LOGIN_WANTED);
  }

  /** Many relays refuse first and ask for a login afterwards, so what they refused is tried again. */
  #waitForLogin(sent: Sent, refusal: string): void {
    sent.refusal = refusal;
    this.#retryRefused();
  }

  #retryRefused(): void {
    const { challenge, accepted, underway } = this.#session;
    if (this.#logins.size > 0) return;
    const isLoginDone = challenge !== undefined && underway === 0;
    if (isLoginDone && accepted === 0 && this.#logInAsNobody(challenge)) return;
    for (const request of this.#requests) {
      if (request.refusal === undefined) continue;
      if (request.loginsBefore < accepted) {
        request.delays++;
        void this.#sendRequest(request);
      } else if (isLoginDone) this.#closeRequest(request, request.refusal);
    }
    for (const sent of this.#events.values()) {
      if (sent.refusal === undefined) continue;
      if (sent.loginsBefore < accepted) this.#sendEvent(sent);
      else if (isLoginDone) this.#refuseEvent(sent, sent.refusal);
    }
  }

  /** Only to let signed-out users read. */
  #logInAsNobody(challenge: string): boolean {
    const session = this.#session;
    const isWanted = !session.isNobodys && [...this.#requests].some(({ refusal }) => refusal !== undefined);
    const login = isWanted ? this.#options.signAsNobody?.(challenge) : undefined;
    if (!login) return false;
    session.isNobodys = true;
    this.logIn(login);
    return true;
  }

  /** Such a notice doesn't say what was too large, so the largest unanswered frame is assumed. */
  async #refuseLargest(notice: string): Promise<void> {
    const { findLargest } = await loadParts();
    const { event, request } = findLargest(this.#events.values(), this.#requests);
    if (event) this.#refuseEvent(event, notice);
    if (request) this.#closeRequest(request, notice);
  }

  #closeRequest(request: OpenRequest, reason: string): void {
    request.refusal = undefined;
    if (!this.#turns.askAlone(request)) this.#refuseRequest(request, reason);
  }

  #refuseRequest(request: OpenRequest, reason: string): void {
    request.messages.push(['CLOSED', '', reason]);
    this.#endRequest(request);
  }
}

const isLasting = (request: OpenRequest): boolean =>
  request.isLive || request.isLasting === true || request.turn === 'first';
const charsOf = (frame: readonly unknown[]): number => JSON.stringify(frame).length;
