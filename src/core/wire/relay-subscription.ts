import { steadyMs, every, nowSeconds, sleep } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { perfMark } from '../debug/performance-timeline.ts';
import { syncLog } from '../debug/sync-log.ts';
import { Listeners } from '../listeners.ts';
import { abortable } from '../relay/abortable.ts';
import { relayTimeSettled } from '../relay/relay-clock.ts';
import { isAccountAccepted, onAccountAccepted } from '../relay/account-logins.ts';
import { onAnswersRefuted } from '../relay/relay-logins.ts';
import { isStreamAccepted, onStreamAccepted, streamKeysAwaitingAuth } from '../relay/stream-auth.ts';
import { wasAskedFor, withoutBounds } from '../relay/filter-limit.ts';
import { LEAST_PAGE } from '../relay/read-in-pages.ts';
import { collectUntilEose } from '../relay/relay-set-query.ts';
import { Backlog } from './backlog.ts';
import { bootRecordAfterRound, isBootFilter, splitBootFilters, withoutAhead } from './boot-record.ts';
import { hasWaitingGroups, hiddenIn, Latecomers, withoutLatecomers } from './latecomers.ts';
import { isGiftWrapFilter, roundSince, shapeRoundFilters } from './round-filters.ts';
import { wireLivenessVerdict } from './round-liveness.ts';
import type { BootRecord, WireSource } from './types.ts';
import { reportWireHole } from './wire-holes.ts';
import {
  advanceWireCursor,
  hiddenStreams,
  readWireCursor,
  storeBootRecord,
  wireBootRecords,
  wireCursorsReady,
} from './wire-cursors.ts';

/** Many relays refuse requests with more. */
const MAX_FILTERS = 10;
const BATCH_EVENTS = 200;
/** A relay may pause between its events and their EOSE. */
const BATCH_WAIT_MS = 100;
const TICK_MS = 5_000;
const PROBE_MS = 20_000;
/** Short enough for a user who is waiting, and long enough to consider the connection dead. */
const QUICK_PROBE_MS = 8_000;
/** Matches nothing, so any answer only shows that the relay is there. */
const PROBE_FILTERS: readonly NostrFilter[] = [{ ids: ['0'.repeat(64)], limit: 1 }];
const BOOT_OVERLAP_SECS = 60;
/** Events may reach a relay a moment after their timestamp. */
const BACKLOG_OVERLAP_SECS = 10;
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;
const JITTER_MS = 250;
/** Logins are accepted one after another. */
const LOGINS_MS = 500;
/** How long a relay may take to answer the last of them. */
const LAST_LOGIN_MS = 12_000;

const answers = new Listeners<[request: readonly NostrFilter[]]>();

/** Notifies when a relay has answered a new live request: from then on it sends new events. */
export const onLiveRequestAnswered = (listener: (request: readonly NostrFilter[]) => void): Release =>
  answers.subscribe(listener);

/** What is known about the relays since the subscription began. Changes of the filters don't reset it. */
export class WireMemory {
  /** Relays that have sent all stored events at least once. */
  readonly warm = new Set<RelayUrl>();
  /** Filters with their own start time that needn't be read from there again. */
  readonly completed = new Set<string>();
  /**
   * How many times an event couldn't be stored. An event sent by several relays at the same time is stored only once,
   * so after a failure none of them counts as read until a new round has begun.
   */
  losses = 0;
  /** Stored events that relays have left out of their answers and still have to send. */
  readonly backlogs = new Map<RelayUrl, Backlog>();
  readonly latecomers = new Latecomers();
  /** What is still being processed. Like `losses`, it concerns all relays. */
  readonly delayed = new Set<Promise<unknown>>();
  /** Like the stored records, but more exact. */
  readonly bootRecords = new Map<RelayUrl, BootRecord>();

  /**
   * Call it when the relay turns out to have hidden events: everything is read again that has been read since the
   * subscription began. The current round notices by itself, but there may be none while the device is busy.
   */
  refute(relay: RelayUrl): void {
    this.latecomers.refute(relay);
    this.backlogs.delete(relay);
  }
}

interface SubscriptionSetup {
  readonly relay: RelayUrl;
  readonly filters: readonly NostrFilter[];
  readonly nostr: Pick<RelayPool, 'relay' | 'relays'>;
  readonly memory: WireMemory;
  /** Resolves to whether everything was stored. */
  readonly route: (events: readonly NostrEvent[], source: WireSource) => Promise<boolean>;
}

/**
 * Keeps one request open on one relay: it catches up on stored events, stays open for new ones, and is sent again
 * whenever it ends.
 */
export class RelaySubscription {
  readonly sig: string;
  readonly filters: readonly NostrFilter[];
  readonly #setup: SubscriptionSetup;
  #isStopped = false;
  /** Ends the current round, or the pause after it. */
  #wake = new AbortController();
  #round: Round | undefined;

  constructor(setup: SubscriptionSetup) {
    this.#setup = setup;
    this.filters = setup.filters;
    this.sig = JSON.stringify(setup.filters);
    void this.#run();
  }

  stop(): void {
    this.#isStopped = true;
    this.#wake.abort();
  }

  /** Sends the request again immediately, starting from where the relay has been read. */
  restart(): void {
    syncLog('wire', `${this.#setup.relay}: socket reopened — restarting round`);
    this.#wake.abort();
  }

  /** Call it when the network may have changed: a dead connection is replaced. */
  checkConnection(): void {
    const { relay, nostr } = this.#setup;
    // Not with the pool's own queries: they are shared, and run for half a minute even if a caller leaves.
    collectUntilEose(nostr.relay(relay), PROBE_FILTERS, { timeoutMs: QUICK_PROBE_MS }).catch(() => {}); // The connection handles it.
  }

  /** Call it when the relay has a new socket. Unanswered requests are sent on it automatically. */
  socketOpened(): void {
    if (!this.#round || this.#round.isAnswered) this.restart();
  }

  async #run(): Promise<void> {
    const { relay } = this.#setup;
    await wireCursorsReady();
    let pauseMs = FIRST_PAUSE_MS;
    for (let isFirst = true; !this.#isStopped; isFirst = false) {
      await relayTimeSettled();
      if (this.#isStopped) return;
      const startMs = steadyMs();
      this.#wake = new AbortController();
      this.#round = new Round(this.#setup, this.#wake.signal);
      await this.#round.run(isFirst);
      const { routedCount, endedOnPurpose, hasNewLogins } = this.#round;
      this.#round = undefined;
      if (this.#isStopped) return;
      if (hasNewLogins) continue;

      const lastedMs = steadyMs() - startMs;
      if (!endedOnPurpose) {
        const seconds = Math.round(lastedMs / 1000);
        syncLog('wire', `${relay}: round ended after ${seconds}s (${routedCount} event(s) ingested)`);
      }
      if (routedCount > 0 || lastedMs > LONGEST_PAUSE_MS) pauseMs = FIRST_PAUSE_MS;
      await sleep(pauseMs + Math.random() * JITTER_MS, this.#wake.signal);
      if (!this.#wake.signal.aborted) pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS);
    }
  }
}

interface RoundPlan {
  readonly request: readonly NostrFilter[];
  readonly giftWraps: readonly NostrFilter[];
  /** All other filters, each with the start of what the relay still has to send. */
  readonly stored: readonly NostrFilter[];
  readonly onceFilters: readonly NostrFilter[];
  readonly bootFilters: readonly NostrFilter[];
}

/** One request, from when it is sent until it ends for whatever reason. */
class Round {
  isAnswered = false;
  routedCount = 0;
  /** The relay worked as it should, or the reason is already in the log. */
  endedOnPurpose = false;
  /** Streams have logged in that the relay had hidden. The next round reads them. */
  hasNewLogins = false;
  readonly #setup: SubscriptionSetup;
  readonly #signal: AbortSignal;
  readonly #end = new AbortController();
  readonly #startMs = steadyMs();
  readonly #startSecs = nowSeconds();
  readonly #backlog: Backlog;
  /** An earlier answer is still being read in pages, so this round starts where that one did. */
  readonly #isResuming: boolean;
  #heardMs = this.#startMs;
  #isProbing = false;
  #isLive = false;
  /** No stored event is missing any more, so the relay's cursor moves with each new event. */
  #hasCaughtUp = false;
  #catchingUp: Promise<void> | undefined;
  #newestSecs = 0;
  #storedCount = 0;
  #giftWrapCount = 0;
  /** Stored events that haven't been routed yet. */
  #batch: NostrEvent[] = [];
  #batchTimer: ReturnType<typeof setTimeout> | undefined;
  /** New events that haven't been routed yet. */
  readonly #arrived: NostrEvent[] = [];
  #takingArrived: Promise<void> | undefined;
  #routing: Promise<void> = Promise.resolve();
  /**
   * Streams that the relay may have hidden, because it hadn't accepted their logins when the request was sent. If the
   * account is among them, that also applies to groups.
   */
  readonly #hidden = new Set<string>();
  #loginTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(setup: SubscriptionSetup, signal: AbortSignal) {
    const { memory, relay } = setup;
    this.#setup = setup;
    this.#signal = AbortSignal.any([signal, this.#end.signal]);
    const begun = memory.backlogs.get(relay);
    this.#backlog = begun?.lossesBefore === memory.losses ? begun : new Backlog(memory.losses);
    this.#isResuming = !this.#backlog.isEmpty;
    memory.backlogs.set(relay, this.#backlog);
  }

  /** If the device couldn't store an event, the relay has to send it again, so its cursor stays before it. */
  get #isComplete(): boolean {
    return this.#setup.memory.losses === this.#backlog.lossesBefore;
  }

  /** Never rejects: a refusal by the relay just ends the round. */
  async run(isFirst: boolean): Promise<void> {
    const { relay, nostr, memory } = this.#setup;
    const account = getActivePubkey();
    if (account !== null && hasWaitingGroups(relay, this.#setup.filters)) this.#hidden.add(account);
    const plan = this.#planRequest(isFirst);
    const releases = [
      every(TICK_MS, () => this.#check()),
      onStreamAccepted((at, pubkey) => at === relay && this.#noteLogin(pubkey)),
      onAccountAccepted((at) => at === relay && this.#noteLogin(getActivePubkey())),
      onAnswersRefuted((at) => at === relay && this.#hide(ownersOf(plan.request), plan)),
    ];
    try {
      const options = { signal: this.#signal, turn: 'first', cache: false } as const;
      for await (const message of nostr.relay(relay).req(plan.request, options)) {
        this.#heardMs = steadyMs();
        this.isAnswered = true;
        if (message[0] === 'EVENT') await this.#take(message[2], plan);
        else if (message[0] === 'EOSE') {
          if (message[2]) this.#hide(message[2], plan);
          await this.#flush();
          this.#isLive = true;
          memory.warm.add(relay);
          this.#catchingUp ??= this.#catchUp(plan);
        }
      }
    } catch {
      // The relay can't be reached, or the connection was lost. The next round tries again.
    } finally {
      for (const release of releases) release();
      clearTimeout(this.#loginTimer);
      this.#end.abort();
    }
    await Promise.all([this.#flush(), this.#catchingUp, this.#takingArrived]);
    if (!this.#isLive && this.#storedCount > 0) this.#backlog.want(plan.stored, this.#startSecs);
  }

  #planRequest(isFirst: boolean): RoundPlan {
    const { relay, filters, memory } = this.#setup;
    const cursorOf = (filter: NostrFilter) => readWireCursor(relay, filter);
    const warm = memory.warm.has(relay) || filters.some((filter) => cursorOf(filter) !== undefined);
    const bootFilters = filters.filter(isBootFilter);
    const onceFilters = filters.filter(
      (filter) =>
        filter.since !== undefined && !isBootFilter(filter) && !memory.completed.has(completedKey(relay, filter)),
    );
    const plain = filters.filter((filter) => !bootFilters.includes(filter) && !onceFilters.includes(filter));
    const sinceOf = (filter: NostrFilter) => roundSince(cursorOf(filter), this.#startSecs);
    const shape = (asked: readonly NostrFilter[], keepOwnSince: boolean) =>
      asked.flatMap((filter) => shapeRoundFilters([filter], sinceOf(filter), this.#startSecs, keepOwnSince, warm));
    const record = withoutAhead(memory.bootRecords.get(relay) ?? wireBootRecords.get(relay), this.#startSecs);
    const shaped = shape(plain, false);
    const giftWraps = shaped.filter(isGiftWrapFilter);
    const separate = [
      ...memory.latecomers.split(
        relay,
        shaped.filter((filter) => !isGiftWrapFilter(filter)),
        this.#startSecs,
      ),
      ...shape([...splitBootFilters(bootFilters, record, BOOT_OVERLAP_SECS), ...onceFilters], true),
    ];
    const isTooLong = separate.length + giftWraps.length > MAX_FILTERS;
    const stored = isTooLong ? withoutLatecomers(separate) : separate;
    const resumeSecs = this.#isResuming ? this.#backlog.startSecs - BACKLOG_OVERLAP_SECS : 0;
    const request = [
      ...stored.map((filter) => ({ ...filter, since: Math.max(filter.since ?? 0, resumeSecs) })),
      ...giftWraps,
    ];
    if (isFirst) {
      perfMark('wire.round open', `${relay} ${request.length} filter(s)`);
      syncLog('wire', `${relay}: round open (since=${sinceOf(filters[0]!)}, ${request.length} filter(s))`);
    }
    return { request, giftWraps, stored, onceFilters, bootFilters };
  }

  async #take(event: NostrEvent, { giftWraps }: RoundPlan): Promise<void> {
    if (this.#isLive) {
      this.#arrived.push(event);
      this.#takingArrived ??= this.#takeArrived();
      return;
    }
    this.#noteDate(event);
    // Gift wraps are requested with a low limit, so a few of them don't mean that the relay has left out events.
    const isOneOfFew = wasAskedFor(event, giftWraps) && this.#giftWrapCount++ < LEAST_PAGE;
    if (!isOneOfFew) this.#storedCount++;
    this.#batch.push(event);
    if (this.#batch.length >= BATCH_EVENTS) await this.#flush();
    else this.#batchTimer ??= setTimeout(() => void this.#flush(), BATCH_WAIT_MS);
  }

  /** Routes new events together that arrived while others were routed. One by one, a flood would delay the next message. */
  async #takeArrived(): Promise<void> {
    while (this.#arrived.length > 0) {
      const events = this.#arrived.splice(0, BATCH_EVENTS);
      await this.#route(events);
      for (const event of events) this.#noteDate(event);
      this.#moveCursor();
    }
    this.#takingArrived = undefined;
  }

  #hide(pubkeys: readonly string[], { stored }: RoundPlan): void {
    const { memory, relay } = this.#setup;
    for (const pubkey of pubkeys) this.#hidden.add(pubkey);
    this.#backlog.forget(new Set(stored.flatMap((filter) => hiddenIn(relay, filter, this.#hidden))));
    // The cursor has already passed them.
    if (this.#hasCaughtUp) memory.latecomers.noteRead(relay, stored, this.#hidden);
    // The relay may have accepted a login while it was preparing the answer.
    const isAccepted = (pubkey: string) =>
      pubkey === getActivePubkey() ? isAccountAccepted(relay) : isStreamAccepted(relay, pubkey);
    for (const pubkey of pubkeys) if (isAccepted(pubkey)) this.#noteLogin(pubkey);
  }

  /** Once no more logins are expected, the request is sent again: relays only add new events to an earlier one. */
  #noteLogin(pubkey: string | null): void {
    if (pubkey === null || !this.#hidden.has(pubkey)) return;
    const { relay } = this.#setup;
    const areAwaited = streamKeysAwaitingAuth(relay, this.#hidden).length > 0;
    clearTimeout(this.#loginTimer);
    this.#loginTimer = setTimeout(
      () => {
        syncLog('wire', `${relay}: streams have logged in late — reading them again`);
        this.hasNewLogins = true;
        this.#end.abort();
      },
      areAwaited ? LAST_LOGIN_MS : LOGINS_MS,
    );
  }

  #moveCursor(): void {
    const { filters, memory, relay } = this.#setup;
    const areStored = this.#isComplete && memory.delayed.size === 0;
    if (this.#hasCaughtUp && areStored) advanceWireCursor(relay, filters, this.#newestSecs);
  }

  /** Timestamps can be in the future. Without the limit, events that arrive later would count as already read. */
  #noteDate({ created_at }: NostrEvent): void {
    this.#newestSecs = Math.max(this.#newestSecs, Math.min(created_at, nowSeconds()));
  }

  #flush(): Promise<void> {
    clearTimeout(this.#batchTimer);
    this.#batchTimer = undefined;
    const events = this.#batch;
    this.#batch = [];
    return events.length > 0 ? this.#route(events) : this.#routing;
  }

  /** Routes one batch after another, in the order of their arrival. */
  #route(events: readonly NostrEvent[]): Promise<void> {
    const live = this.#isLive;
    this.#routing = this.#routing.then(() => this.#keep(events, live));
    return this.#routing;
  }

  async #keep(events: readonly NostrEvent[], live: boolean): Promise<void> {
    const { memory, relay, route } = this.#setup;
    this.routedCount += events.length;
    const onLost = () => {
      memory.losses++;
    };
    const onDelayed = (rest: Promise<unknown>) => {
      memory.delayed.add(rest);
      const forget = () => {
        memory.delayed.delete(rest);
        if (!this.#signal.aborted) this.#moveCursor();
      };
      rest.then(forget, forget);
    };
    const storing = route(events, { live, relay, onLost, onDelayed }).then((areStored) => {
      if (!areStored) onLost();
    });
    // What several relays send is stored only once, so none of them counts as read before that.
    if (!live) onDelayed(storing);
    await storing;
  }

  /**
   * The next round may start at the newest event only when all stored ones have arrived. Relays apply limits of their
   * own without saying so. So after a long answer the same events are read in pages, while new ones continue to arrive.
   */
  async #catchUp(plan: RoundPlan): Promise<void> {
    const { memory, relay, nostr } = this.#setup;
    answers.notify(plan.request);
    const isLong = this.#storedCount >= LEAST_PAGE;
    if (isLong || this.#isResuming) this.#backlog.want(plan.stored, this.#startSecs);
    await this.#backlog.read({
      relay: nostr.relay(relay),
      signal: this.#signal,
      keep: (events) => this.#keep(events, false),
      leaveOut: (filter, untilSecs) => this.#leaveOut(filter, filter.since ?? 0, untilSecs),
      onHidden: (pubkeys) => this.#hide(pubkeys, plan),
    });
    if (!this.#backlog.isEmpty) return;
    // Without what arrives while this waits: some of that may be delayed as well.
    const newestSecs = Math.max(this.#newestSecs, this.#backlog.newestSecs);
    const areKept = await abortable(Promise.all(memory.delayed), this.#signal).catch(() => undefined);
    // The next round requests everything again.
    if (!areKept) memory.backlogs.delete(relay);
    if (!areKept || !this.#isComplete) return;
    try {
      await this.#leaveOutOldest(plan);
    } catch {
      memory.losses++;
      return;
    }
    memory.backlogs.delete(relay);
    if (isLong && this.#isResuming) {
      // Events that came between the two answers may be missing in the second.
      this.#noteRead(plan, this.#backlog.startSecs, Math.min(this.#backlog.startSecs, newestSecs));
      this.endedOnPurpose = true;
      this.#end.abort();
      return;
    }
    this.#noteRead(plan, this.#startSecs, newestSecs);
    this.#hasCaughtUp = true;
    this.#moveCursor();
  }

  #noteRead({ bootFilters, onceFilters, stored }: RoundPlan, readSecs: number, newestSecs: number): void {
    const { filters, memory, relay } = this.#setup;
    memory.latecomers.noteRead(relay, stored, this.#hidden);
    for (const filter of onceFilters) memory.completed.add(completedKey(relay, filter));
    // A relay without events has been read too. Otherwise the next visit would only look back a few minutes.
    const isNew = (filter: NostrFilter) => readWireCursor(relay, filter) === undefined;
    if (newestSecs > 0) advanceWireCursor(relay, filters, newestSecs);
    else advanceWireCursor(relay, filters.filter(isNew), readSecs);

    const known = withoutAhead(wireBootRecords.get(relay), nowSeconds());
    const recordAfter = (record: BootRecord | undefined, threshold?: number) =>
      bootRecordAfterRound(record, bootFilters, readSecs, nowSeconds(), threshold);
    const exact = recordAfter(withoutAhead(memory.bootRecords.get(relay), nowSeconds()) ?? known, 0);
    if (exact) memory.bootRecords.set(relay, exact);
    const coarse = recordAfter(known);
    if (coarse) storeBootRecord(relay, coarse);
  }

  /** After a long absence, a round starts later than the previous one ended. Reports that gap. */
  async #leaveOutOldest({ stored }: RoundPlan): Promise<void> {
    const { filters, relay } = this.#setup;
    const hidden = hiddenStreams(relay);
    for (const { since = 0, authors = [], ...filter } of stored) {
      const shown = authors.filter((pubkey) => hidden[pubkey]! < since && !this.#hidden.has(pubkey));
      const oldestSecs = Math.min(...shown.map((pubkey) => hidden[pubkey]!));
      if (shown.length > 0) await this.#leaveOut({ ...filter, authors: shown }, oldestSecs, since);
    }
    for (const filter of filters) {
      if (filter.since !== undefined || isGiftWrapFilter(filter)) continue;
      const cursorSecs = readWireCursor(relay, filter);
      const sinceSecs = roundSince(cursorSecs, this.#startSecs);
      if (cursorSecs !== undefined && cursorSecs < sinceSecs) await this.#leaveOut(filter, cursorSecs, sinceSecs);
    }
  }

  #leaveOut(filter: NostrFilter, sinceSecs: number, untilSecs: number): Promise<void> {
    const { relay } = this.#setup;
    syncLog('wire', `${relay}: left out what lies between ${sinceSecs} and ${untilSecs}`);
    return reportWireHole({ relay, filter: withoutBounds(filter), sinceSecs, untilSecs });
  }

  #check(): void {
    const { nostr, relay } = this.#setup;
    const nowMs = steadyMs();
    const verdict = wireLivenessVerdict(nowMs, {
      startMs: this.#startMs,
      heardMs: this.isAnswered ? Math.max(this.#heardMs, nostr.relays.get(relay)?.heardMs ?? 0) : this.#heardMs,
      isAnswered: this.isAnswered,
      isProbing: this.#isProbing,
    });
    if (verdict === 'reissue') {
      const seconds = Math.round((nowMs - this.#heardMs) / 1000);
      syncLog('wire', `${relay}: round yielded nothing in ${seconds}s — presumed swallowed, re-REQ`);
      this.#end.abort();
    } else if (verdict === 'rotate') {
      this.endedOnPurpose = true;
      this.#end.abort();
    } else if (verdict === 'probe') void this.#probe();
  }

  /** Tests whether the relay is still there. A refusal counts as an answer. */
  async #probe(): Promise<void> {
    const { relay, nostr } = this.#setup;
    this.#isProbing = true;
    const done = new AbortController();
    const signal = AbortSignal.any([this.#signal, done.signal]);
    const answer = nostr
      .relay(relay)
      .query(PROBE_FILTERS, { signal })
      .then(
        () => true,
        () => true,
      );
    const isThere = await Promise.race([answer, sleep(PROBE_MS, signal).then(() => false)]);
    done.abort();
    this.#isProbing = false;
    if (this.#signal.aborted) return;
    if (isThere) {
      this.#heardMs = steadyMs();
      return;
    }
    syncLog('wire', `${relay}: liveness probe unanswered — re-REQ`);
    this.endedOnPurpose = true;
    this.#end.abort();
  }
}

/** Those whose logins a relay may need before it shows what matches: the streams, and the account for groups. */
function ownersOf(filters: readonly NostrFilter[]): string[] {
  const account = getActivePubkey();
  return [...filters.flatMap(({ authors = [] }) => authors), ...(account === null ? [] : [account])];
}
const completedKey = (relay: RelayUrl, filter: NostrFilter): string => `${relay}\0${JSON.stringify(filter)}`;
