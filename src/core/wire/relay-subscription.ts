import { steadyMs, every, nowSeconds, sleep } from '../clock.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { perfMark } from '../debug/performance-timeline.ts';
import { syncLog } from '../debug/sync-log.ts';
import { relayTimeSettled } from '../relay/relay-clock.ts';
import { collectUntilEose } from '../relay/relay-set-query.ts';
import { bootRecordAfterRound, isBootFilter, splitBootFilters, withoutAhead } from './boot-record.ts';
import { CatchUp } from './catch-up.ts';
import { roundSince, shapeRoundFilters } from './round-filters.ts';
import { wireLivenessVerdict } from './round-liveness.ts';
import type { BootRecord, WireSource } from './types.ts';
import { advanceWireCursor, readWireCursor, wireBootRecords, wireCursorsReady } from './wire-cursors.ts';

const BATCH_EVENTS = 200;
/** A relay may take its time between its events and the mark that ends them. */
const BATCH_WAIT_MS = 100;
const TICK_MS = 5_000;
const PROBE_MS = 20_000;
/** Soon enough for somebody who waits, and long enough for the connection to count as dead. */
const QUICK_PROBE_MS = 8_000;
/** Matches nothing, so any answer only says that the relay is there. */
const PROBE_FILTERS: readonly NostrFilter[] = [{ ids: ['0'.repeat(64)], limit: 1 }];
const BOOT_OVERLAP_SECS = 60;
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;
const JITTER_MS = 250;

/** What is known of the relays since the subscription began. It outlasts changes of what is asked. */
export class WireMemory {
  /** Relays that have sent all they had. */
  readonly warm = new Set<RelayUrl>();
  /** Filters with a start of their own that need not be read from there again. */
  readonly completed = new Set<string>();
  /**
   * How often something could not be kept. What several relays send at the same time is kept once, so then none of them
   * counts as read, until a new round has begun.
   */
  losses = 0;
  /** As the stored ones, and more exact. */
  readonly bootRecords = new Map<RelayUrl, BootRecord>();
}

interface SubscriptionSetup {
  readonly relay: RelayUrl;
  readonly filters: readonly NostrFilter[];
  readonly nostr: Pick<RelayPool, 'relay' | 'relays'>;
  readonly memory: WireMemory;
  /** Resolves to whether everything was kept. */
  readonly route: (events: readonly NostrEvent[], source: WireSource) => Promise<boolean>;
}

/** Keeps one request open on one relay: it catches up, stays for what is new, and begins anew whenever it ends. */
export class RelaySubscription {
  readonly sig: string;
  readonly filters: readonly NostrFilter[];
  readonly #setup: SubscriptionSetup;
  readonly #catchUp = new CatchUp();
  #isStopped = false;
  /** Ends the running round, or the pause after it. */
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

  /** Asks anew at once, from where the relay has been read. */
  restart(): void {
    syncLog('wire', `${this.#setup.relay}: socket reopened — restarting round`);
    this.#wake.abort();
  }

  /** For when the network may have changed: a connection on which nobody answers is replaced. */
  checkConnection(): void {
    const { relay, nostr } = this.#setup;
    // The pool's own queries are shared, and go on for half a minute whoever leaves them.
    collectUntilEose(nostr.relay(relay), PROBE_FILTERS, { timeoutMs: QUICK_PROBE_MS }).catch(() => {}); // The connection has heard it too.
  }

  /** The relay has a new socket. What nobody has answered yet is sent on it by itself. */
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
      this.#round = new Round(this.#setup, this.#catchUp, this.#wake.signal);
      await this.#round.run(isFirst);
      const { routedCount, endedOnPurpose } = this.#round;
      this.#round = undefined;
      if (this.#isStopped) return;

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

/** One request, from its beginning to whatever ends it. */
class Round {
  isAnswered = false;
  routedCount = 0;
  /** Nothing was wrong with the relay, or the log has said it. */
  endedOnPurpose = false;
  readonly #setup: SubscriptionSetup;
  readonly #catchUp: CatchUp;
  readonly #signal: AbortSignal;
  readonly #end = new AbortController();
  readonly #startMs = steadyMs();
  readonly #startSecs = nowSeconds();
  #heardMs = this.#startMs;
  #isProbing = false;
  #isLive = false;
  /** Stored events that have not been routed yet. */
  #batch: NostrEvent[] = [];
  #batchTimer: ReturnType<typeof setTimeout> | undefined;
  #routing: Promise<void> = Promise.resolve();
  readonly #lossesBefore: number;

  constructor(setup: SubscriptionSetup, catchUp: CatchUp, signal: AbortSignal) {
    this.#setup = setup;
    this.#catchUp = catchUp;
    this.#lossesBefore = setup.memory.losses;
    this.#signal = AbortSignal.any([signal, this.#end.signal]);
  }

  /** What the device could not keep has to come again, so the relay's cursor stays before it. */
  get #isComplete(): boolean {
    return this.#setup.memory.losses === this.#lossesBefore;
  }

  /** Never fails: a relay that refuses has ended the round like any other. */
  async run(isFirst: boolean): Promise<void> {
    const { relay, nostr } = this.#setup;
    const { filters, onceFilters, bootFilters } = this.#planRequest(isFirst);
    const stopChecking = every(TICK_MS, () => this.#check());
    try {
      const options = { signal: this.#signal, turn: 'first', cache: false } as const;
      for await (const message of nostr.relay(relay).req(filters, options)) {
        this.#heardMs = steadyMs();
        this.isAnswered = true;
        if (message[0] === 'EVENT') await this.#take(message[2]);
        else if (message[0] === 'EOSE') await this.#finishCatchUp(onceFilters, bootFilters);
      }
    } catch {
      // Not reached, or cut off: the next round tries again.
    } finally {
      stopChecking();
    }
    await this.#flush();
    if (!this.#isComplete) this.#catchUp.reset();
    else if (!this.#isLive) this.#catchUp.cutOff();
  }

  #planRequest(isFirst: boolean) {
    const { relay, filters, memory } = this.#setup;
    const cursor = readWireCursor(relay);
    const warm = memory.warm.has(relay) || cursor !== undefined;
    const sinceSecs = roundSince(cursor, this.#startSecs);
    const bootFilters = filters.filter(isBootFilter);
    const onceFilters = filters.filter(
      (filter) =>
        filter.since !== undefined && !isBootFilter(filter) && !memory.completed.has(completedKey(relay, filter)),
    );
    const plain = filters.filter((filter) => !bootFilters.includes(filter) && !onceFilters.includes(filter));
    const shape = (asked: readonly NostrFilter[], keepOwnSince: boolean) =>
      shapeRoundFilters(asked, sinceSecs, this.#startSecs, keepOwnSince, warm);
    const record = withoutAhead(memory.bootRecords.get(relay) ?? wireBootRecords.get(relay), this.#startSecs);
    const request = [
      ...this.#catchUp.ask(plain, shape(plain, false), this.#startSecs),
      ...shape([...splitBootFilters(bootFilters, record, BOOT_OVERLAP_SECS), ...onceFilters], true),
    ];
    if (isFirst) {
      perfMark('wire.round open', `${relay} ${request.length} filter(s)`);
      syncLog('wire', `${relay}: round open (since=${sinceSecs}, ${request.length} filter(s))`);
    }
    return { filters: request, onceFilters, bootFilters };
  }

  async #take(event: NostrEvent): Promise<void> {
    if (this.#isLive) {
      await this.#route([event]);
      if (this.#isComplete) advanceWireCursor(this.#setup.relay, event.created_at);
      return;
    }
    this.#catchUp.note(event);
    this.#batch.push(event);
    if (this.#batch.length >= BATCH_EVENTS) await this.#flush();
    else this.#batchTimer ??= setTimeout(() => void this.#flush(), BATCH_WAIT_MS);
  }

  #flush(): Promise<void> {
    clearTimeout(this.#batchTimer);
    this.#batchTimer = undefined;
    const events = this.#batch;
    this.#batch = [];
    return events.length > 0 ? this.#route(events) : this.#routing;
  }

  /** One batch after the other, in the order in which they came. */
  #route(events: readonly NostrEvent[]): Promise<void> {
    const { memory, relay, route } = this.#setup;
    const live = this.#isLive;
    this.routedCount += events.length;
    const onLost = () => {
      memory.losses++;
    };
    this.#routing = this.#routing.then(async () => {
      if (!(await route(events, { live, relay, onLost }))) onLost();
    });
    return this.#routing;
  }

  /**
   * Relays send the newest event first. So only now, when all have come, may the next round begin at the newest; a
   * catch-up that breaks is done again.
   */
  async #finishCatchUp(onceFilters: readonly NostrFilter[], bootFilters: readonly NostrFilter[]): Promise<void> {
    const { relay, memory } = this.#setup;
    await this.#flush();
    this.#isLive = true;
    memory.warm.add(relay);
    if (!this.#isComplete) return;
    for (const filter of onceFilters) memory.completed.add(completedKey(relay, filter));
    // A relay that had nothing has been read too, or the next visit would only look a few minutes back.
    const isNew = readWireCursor(relay) === undefined;
    advanceWireCursor(relay, this.#catchUp.newestSecs || (isNew ? this.#startSecs : 0));
    this.#catchUp.reset();

    const stored = withoutAhead(wireBootRecords.get(relay), nowSeconds());
    const recordAfter = (record: BootRecord | undefined, threshold?: number) =>
      bootRecordAfterRound(record, bootFilters, this.#startSecs, nowSeconds(), threshold);
    const exact = recordAfter(withoutAhead(memory.bootRecords.get(relay), nowSeconds()) ?? stored, 0);
    if (exact) memory.bootRecords.set(relay, exact);
    const coarse = recordAfter(stored);
    if (coarse) wireBootRecords.set(relay, coarse);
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

  /** Asks whether the relay is still there. A refusal is an answer too. */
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

const completedKey = (relay: RelayUrl, filter: NostrFilter): string => `${relay}\0${JSON.stringify(filter)}`;
