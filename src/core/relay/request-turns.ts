// Many relays limit the number of requests per socket. After too many, a relay reads nothing for some seconds, not even
// the user's messages, and sends nothing. So requests share messages, and those that nobody waits for let the others go
// first.
import { BoundedMap } from '../bounded-map.ts';
import { steadyMs } from '../clock.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RequestOptions, RequestTurn } from '../contracts/relay.ts';
import { Allowance } from './allowance.ts';
import { wasAskedFor, withoutBounds } from './filter-limit.ts';
import { type Asking, filtersOf, shareMessage } from './share-message.ts';

export interface TurnRequest extends Asking {
  readonly turn?: RequestTurn | undefined;
  readonly accepts?: RequestOptions['accepts'];
  /** It stays open for new events. */
  readonly isLasting?: boolean | undefined;
  /** It isn't held back to share a message with others. */
  readonly isUrgent?: boolean | undefined;
  /** All stored events have arrived, on this socket or an earlier one. */
  readonly isLive: boolean;
}

interface TurnOwner<Request> {
  send(frame: readonly unknown[]): void;
  /** The request has been sent. */
  onSent(request: Request): void;
  /** The request was sent again on a new socket, and no answer has come. */
  onSilent(request: Request): void;
}

interface Message<Request> {
  readonly requests: Set<Request>;
  /** Also those of requests that have ended since, and without time ranges, which some relays ignore. */
  readonly filters: readonly NostrFilter[];
  /** One per request, also for those that have ended since. */
  readonly accepts: readonly RequestOptions['accepts'][];
  readonly sentMs: number;
  /** For how long a relay that limits the rate won't read this message. */
  readonly stallMs: number;
  /** The longest time since this message was sent in which the relay has sent nothing at all. */
  silentMs: number;
  isAnswered: boolean;
  /** The length of all accepted events. */
  acceptedChars: number;
  /** The relay has closed it. */
  isClosed: boolean;
  timer?: ReturnType<typeof setTimeout>;
}

/** A message whose requests have all ended. */
interface Ended {
  readonly endedMs: number;
  /** All of its requests had `accepts`, as requests to strangers' relays have. */
  readonly isLimited: boolean;
}

/** `late`: for requests that have just ended. `unwanted`: nobody has asked for it, or accepts one of this length. */
type Arrival = 'awaited' | 'late' | 'unwanted';

/** What many relays allow per socket: ten requests at once, and one more every six seconds. */
const COMMON_SIZE = 10;
const COMMON_PAUSE_MS = 6_000;
const newCommonAllowance = () => new Allowance(COMMON_SIZE, COMMON_PAUSE_MS);
/**
 * After a pause, such relays allow up to one request more than is counted here. Only a relay that allows more than that
 * has no limit.
 */
const MOST_SPARED = 1.2;
/** Background requests use at most half of that and leave the rest to the user's. */
const newOwnAllowance = () => new Allowance(5, 15_000);
const LEFT_TO_PEOPLE = 3;
/**
 * Slightly exceeding the limit shows whether a relay enforces it. Sending with this fraction of a token left costs a
 * moment; a whole request too many would cost six seconds.
 */
const NEARLY_ONE = 0.7;
const TELLING_MS = 1_000;
/** After this time, a relay that seemed to limit the rate is tested again: it may only have been busy. */
const DOUBT_MS = 60_000;
/** For how long a relay that has refused requests is considered to limit the rate, even if it answers quickly. */
const REFUSAL_MS = 300_000;
/** How long a background request waits for others that can share its message. */
const SHARING_MS = 1_500;
/** How long background requests wait for the live subscription, which starts soon after the page and goes first. */
const FIRST_MS = 5_000;
const LATEST_MS = 30_000;
/** Requests that come in bursts are combined too, without a noticeable delay. */
const BURST_MS = 50;
const ASK_AGAIN_MS = 15_000;
/** For how long events may still arrive for a message that was closed. */
const LATE_MS = 60_000;
/** How much may arrive late per `LATE_MS` for limited requests: as much as the longest answer to one of them. */
const MAX_LATE_CHARS = 20_000_000;
const MAX_ENDED = 500;
const LONGEST_PAUSE_MS = 960_000;

/** The requests of one connection, from when they may be sent until they end. */
export class RequestTurns<Request extends TurnRequest> {
  readonly #owner: TurnOwner<Request>;
  /** Requests that haven't been sent yet, and since when they have been waiting. */
  readonly #waiting = new Map<Request, number>();
  /** The messages that the relay knows, by subscription id. */
  readonly #messages = new Map<string, Message<Request>>();
  /** Messages that ended lately, by subscription id. */
  readonly #ended = new BoundedMap<string, Ended>(MAX_ENDED);
  readonly #late = new Allowance(MAX_LATE_CHARS, LATE_MS / MAX_LATE_CHARS);
  readonly #alone = new WeakSet<Request>();
  readonly #pausesMs = new WeakMap<Request, number>();
  readonly #own = newOwnAllowance();
  #common = newCommonAllowance();
  /** How many requests the relay has allowed beyond the common allowance since that was last full. */
  #spared = 0;
  /** Whether the relay limits the rate. For most relays this stays unknown, since they never get too many requests. */
  #isCounting: boolean | undefined;
  #judgedMs = -Infinity;
  #refusedMs = -Infinity;
  #quickestMs = Infinity;
  #hasFirst = false;
  #hasJustSentFirst = false;
  #readsOnMs = -Infinity;
  #heardMs = -Infinity;
  #last: Message<Request> | undefined;
  #messageCount = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isSending = false;

  constructor(owner: TurnOwner<Request>) {
    this.#owner = owner;
  }

  /** Until then, a relay that limits the rate may not be reading. */
  get readsOnMs(): number {
    return this.#isCounting === false ? -Infinity : this.#readsOnMs;
  }

  add(request: Request): void {
    this.#waiting.set(request, steadyMs());
    this.#plan();
  }

  remove(request: Request): void {
    this.#waiting.delete(request);
    this.#leaveMessages(request);
  }

  /**
   * Sends a request by itself, after it was refused together with others. Returns false if it already was by itself.
   */
  askAlone(request: Request): boolean {
    const isShared = [...this.#messages.values()].some(({ requests }) => requests.has(request) && requests.size > 1);
    if (!isShared || this.#alone.has(request)) return false;
    this.#alone.add(request);
    this.add(request);
    return true;
  }

  /** Call it for everything that the relay sends, before it is processed. */
  heard(): void {
    const nowMs = steadyMs();
    const lastMs = this.#heardMs;
    this.#heardMs = nowMs;
    for (const message of this.#messages.values()) {
      if (!message.isAnswered) message.silentMs = Math.max(message.silentMs, nowMs - Math.max(lastMs, message.sentMs));
    }
  }

  /** Whether there are requests with this subscription id, and all of them meet the condition. */
  areAll(name: string, condition: (request: Request) => boolean): boolean {
    const requests = [...(this.#messages.get(name)?.requests ?? [])];
    return requests.length > 0 && requests.every(condition);
  }

  /** Judges an event of this length. Call it once for each event, before it is parsed. */
  weigh(name: string, chars: number): Arrival {
    const message = this.#messages.get(name);
    if (!message) return this.#isLate(name, chars) ? 'late' : 'unwanted';
    if (!message.accepts.some((accepts) => !accepts || accepts(chars))) return 'unwanted';
    message.acceptedChars += chars;
    return 'awaited';
  }

  #isLate(name: string, chars: number): boolean {
    const ended = this.#ended.get(name);
    if (!ended || steadyMs() - ended.endedMs > LATE_MS) return false;
    return !ended.isLimited || this.#late.takeIfLeft(chars);
  }

  /** How much the relay has sent of an answer; undefined if nobody has asked for it. */
  acceptedChars(name: string): number | undefined {
    return this.#messages.get(name)?.acceptedChars;
  }

  /** The requests that a frame with this subscription id belongs to. */
  answered(name: string): readonly Request[] {
    const message = this.#messages.get(name);
    if (!message) return [];
    if (!message.isAnswered) this.#noteAnswer(message);
    return [...message.requests];
  }

  /** Whether the relay sends an event that was never requested under this subscription id. */
  isUnasked(name: string, event: NostrEvent): boolean {
    const message = this.#messages.get(name);
    return message !== undefined && !wasAskedFor(event, message.filters);
  }

  /** The same for a frame with which the relay closes the subscription. */
  closed(name: string): readonly Request[] {
    const message = this.#messages.get(name);
    if (message) message.isClosed = true;
    return this.answered(name);
  }

  /** Call it when the relay has refused a request because it limits the rate. */
  slowDown(): void {
    this.#judge(true);
    this.#refusedMs = steadyMs();
    // Refused requests don't count, so several of them don't make the next one wait longer.
    this.#common.take(this.#common.left);
  }

  #judge(isCounting: boolean): void {
    this.#isCounting = isCounting;
    this.#spared = 0;
    this.#judgedMs = steadyMs();
  }

  /** The socket is gone, and the next one starts from scratch. */
  reset(): void {
    clearTimeout(this.#timer);
    for (const { timer } of this.#messages.values()) clearTimeout(timer);
    this.#messages.clear();
    this.#waiting.clear();
    this.#common = newCommonAllowance();
    this.#spared = 0;
    this.#readsOnMs = -Infinity;
    this.#last = undefined;
    this.#hasFirst = false;
  }

  #noteAnswer(message: Message<Request>): void {
    const { requests, sentMs, silentMs, stallMs, timer } = message;
    message.isAnswered = true;
    clearTimeout(timer);
    const tookMs = steadyMs() - sentMs;
    if (stallMs < TELLING_MS) this.#quickestMs = Math.min(this.#quickestMs, tookMs);
    else if (tookMs >= this.#quickestMs + 0.8 * stallMs) {
      // A relay that limits the rate sends nothing meanwhile. Others can be busy with long answers, or the page is.
      if (silentMs >= 0.5 * Math.min(stallMs, COMMON_PAUSE_MS)) this.#judge(true);
    } else if (this.#isCounting !== false && sentMs - this.#refusedMs > REFUSAL_MS) this.#noteSpared(stallMs, tookMs);
    for (const request of requests) this.#pausesMs.delete(request);
    this.#plan();
  }

  #noteSpared(stallMs: number, tookMs: number): void {
    const spared = this.#spared + (stallMs - tookMs) / COMMON_PAUSE_MS;
    if (spared >= MOST_SPARED) {
      this.#judge(false);
      return;
    }
    // If it didn't stall at all, it either allows one request more or has no limit. The next request shows which.
    const allowed = tookMs < this.#quickestMs + 0.2 * stallMs ? 1 : spared;
    this.#common.take(this.#spared - allowed);
    this.#spared = allowed;
  }

  #plan(): void {
    clearTimeout(this.#timer);
    let next: Request | undefined;
    let waitMs = Infinity;
    for (const request of this.#waiting.keys()) {
      const ownMs = this.#waitMsOf(request);
      if (ownMs < waitMs) [next, waitMs] = [request, ownMs];
    }
    if (!next) return;
    if (waitMs > 0) {
      // Rounded up, because at that moment other requests may be due that go first.
      this.#timer = setTimeout(() => this.#sendDue(next), Math.ceil(waitMs));
    } else if (!this.#isSending) {
      this.#isSending = true;
      // Requests made at the same moment can share a message.
      queueMicrotask(() => this.#sendDue());
    }
  }

  #waitedMsOf(request: Request): number {
    return steadyMs() - this.#waiting.get(request)!;
  }

  #waitMsOf(request: Request): number {
    const waitedMs = this.#waitedMsOf(request);
    if (request.turn === 'later') {
      const sharingMs = (this.#hasFirst ? SHARING_MS : FIRST_MS) - waitedMs;
      const calmMs = this.#isCounting ? this.#common.msUntil(LEFT_TO_PEOPLE) : 0;
      const idleMs = Math.min(LATEST_MS - waitedMs, Math.max(sharingMs, this.#own.msUntil(1), calmMs));
      return Math.max(idleMs, this.#isCounting ? this.#common.msUntil(1) : 0);
    }
    if (this.#isCounting === false) return 0;
    if (request.turn === 'bulk') return this.#common.msUntil(this.#isCounting ? LEFT_TO_PEOPLE : NEARLY_ONE);
    if (this.#isCounting) return this.#common.msUntil(steadyMs() - this.#judgedMs < DOUBT_MS ? 1 : NEARLY_ONE);
    // While nothing is known about the relay, requests are sent one after another: it may just have stopped reading.
    const burstMs = this.#own.left < 1 && !request.isUrgent ? BURST_MS - waitedMs : 0;
    return Math.max(burstMs, this.#last?.isAnswered === false ? this.#common.msUntil(1) : 0);
  }

  /** Sends all requests that are due, and `next` in any case. */
  #sendDue(next?: Request): void {
    this.#isSending = false;
    for (let ready = next; ; ready = undefined) {
      const due = [...this.#waiting.keys()].filter((request) => request === ready || this.#waitMsOf(request) <= 0);
      const live = due.find(({ turn }) => turn === 'first');
      const awaited = due.find(({ turn }) => !turn);
      // After an absence, the live subscription needs many requests. On relays that limit the rate, the user's requests
      // get every other turn.
      const isOthersTurn = this.#isCounting && this.#hasJustSentFirst;
      const first = (isOthersTurn ? (awaited ?? live) : (live ?? awaited)) ?? due[0];
      if (!first) break;
      this.#send(this.#alone.has(first) ? [first] : shareMessage(first, this.#companionsOf(first)));
    }
    this.#plan();
  }

  #companionsOf(first: Request): Request[] {
    return [...this.#waiting.keys()].filter((other) => {
      if (other === first || this.#alone.has(other)) return false;
      // The live subscription is often replaced by one with other filters. Lasting requests in the same message would
      // keep the old filters active.
      if (first.turn === 'first' && other.isLasting) return false;
      // The answer to a request that the user waits for must not be delayed by background requests, unless there has
      // been no other message for them.
      const isAwaited = first.turn === undefined && !first.isLasting;
      return first.turn === other.turn || (isPatient(other) && (!isAwaited || this.#waitedMsOf(other) >= LATEST_MS));
    });
  }

  #send(requests: readonly Request[]): void {
    const name = String(++this.#messageCount);
    if (this.#common.left === COMMON_SIZE) this.#spared = 0;
    this.#own.take();
    this.#common.take();
    const sentMs = steadyMs();
    const stallMs = this.#common.msUntil(0);
    this.#readsOnMs = sentMs + stallMs;
    const filters = filtersOf(requests);
    const message: Message<Request> = {
      requests: new Set(requests),
      filters: filters.map(withoutBounds),
      accepts: requests.map(({ accepts }) => accepts),
      sentMs,
      stallMs,
      silentMs: 0,
      isAnswered: false,
      acceptedChars: 0,
      isClosed: false,
    };
    for (const request of requests) {
      this.#waiting.delete(request);
      this.#owner.onSent(request);
    }
    this.#owner.send(['REQ', name, ...filters]);
    // Only now, so that no event is missed in between.
    for (const request of requests) this.#leaveMessages(request);
    this.#messages.set(name, message);
    this.#last = message;
    this.#hasJustSentFirst = requests[0]?.turn === 'first';
    this.#hasFirst ||= this.#hasJustSentFirst;
    this.#expectAnswer(message);
  }

  /** Callers notice when a new request isn't answered. Nobody would notice it for a live one that was sent again. */
  #expectAnswer(message: Message<Request>): void {
    const resumed = [...message.requests].filter(({ isLive }) => isLive);
    if (resumed.length === 0) return;
    const pauseMs = Math.max(...resumed.map((request) => this.#pausesMs.get(request) ?? ASK_AGAIN_MS));
    message.timer = setTimeout(() => {
      for (const request of resumed.filter((each) => message.requests.has(each))) {
        this.#pausesMs.set(request, Math.min(pauseMs * 2, LONGEST_PAUSE_MS));
        this.#owner.onSilent(request);
      }
    }, pauseMs);
  }

  #leaveMessages(request: Request): void {
    for (const [name, message] of this.#messages) {
      const { accepts, isClosed, requests, timer } = message;
      if (!requests.delete(request) || requests.size > 0) continue;
      clearTimeout(timer);
      this.#messages.delete(name);
      this.#ended.set(name, { endedMs: steadyMs(), isLimited: !accepts.includes(undefined) });
      // Relays needn't answer a request that was closed before.
      if (this.#last === message) this.#last = undefined;
      if (!isClosed) this.#owner.send(['CLOSE', name]);
    }
  }
}

const isPatient = ({ turn }: TurnRequest): boolean => turn === 'later' || turn === 'bulk';
