import { nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { perfMark } from '#src/core/debug/performance-timeline.ts';
import { patientPool } from '#src/core/relay/patient-relay.ts';
import { queryChannelPage } from '../store/channel-queries.ts';
import { type HistoryOptions, type HistoryPages, pageChannelHistory } from './page-channel-history.ts';
import { mergeScopeCursor } from './merge-scope-cursors.ts';
import { OVERLAP_SECS, type ScopeCursor, type ScopeCursorPatch } from './scope-cursor.ts';
import { loadScopeCursor, scopeCursors } from './scope-cursor-store.ts';
import { resetScopeCursor } from './update-scope-cursor.ts';
import type { Throttle } from './throttle.ts';
import type { ChannelRoundOptions, ChannelSyncContext } from './types.ts';
import type { IntakeOptions, WrapIntake } from './wrap-intake.ts';

/** What all relays of a round share. */
export interface RoundSetup {
  readonly context: ChannelSyncContext;
  readonly options: ChannelRoundOptions;
  readonly signal: AbortSignal;
  /** Whether to look only for events that the live subscription may have missed. */
  readonly isRoutine: boolean;
  /** Identifies the set of the channel's streams. */
  readonly streams: string;
  /** Whether the device has no messages of the channel, no matter which wraps it has seen before. */
  readonly reopen: boolean;
  readonly intake: WrapIntake;
  readonly throttle: Throttle;
  /** Called when events are missing between those that were read, and some of them have arrived. */
  readonly noteGap: () => Promise<void>;
}

const MAX_OLDER_PAGES = 20;
/**
 * Larger than other pages: everything that is missing is needed, and on relays that limit the rate, each request takes
 * seconds.
 */
const GAP_WRAPS = 500;
/** Fewer wraps don't show whether there is a flood. */
const LONG_PAGE = 25;

/**
 * Updates a channel from one relay: reads its newest page, then what lies between that and what was read before, then
 * some of the older history. Each stored page advances the relay's cursor, so no progress is lost when the walk ends.
 */
export class RelayWalk {
  readonly relay: RelayUrl;
  readonly #round: RoundSetup;
  readonly #scope: string;
  #start: ScopeCursor;
  readonly #startMs = steadyMs();
  /** The newest second that was read. */
  #top = 0;
  readonly #hidden = new Set<string>();
  /** Whether the last page was mostly written by people who may have been locked out. */
  #isFlooded: boolean;
  cursor: ScopeCursor;
  /** Whether the relay has stopped answering. */
  isLost = false;
  /** Whether it may only be hiding the whole channel. Nothing is known about that, so the cursor stays. */
  isHiding = false;
  /** Whether messages may be missing between the history that was read and older ones that the device has. */
  hasGapBelow = false;

  static async begin(relay: RelayUrl, round: RoundSetup): Promise<RelayWalk> {
    const { context, reopen, streams } = round;
    const scope = `${context.channel.idHex}|${relay}`;
    const stored = await loadScopeCursor(scope);
    const isUsable = !reopen && stored?.streams === streams;
    // The first round on a device without messages may have been interrupted by new keys.
    const reset = () => resetScopeCursor(scope, streams, { reopen: reopen || stored?.reopen === true });
    return new RelayWalk(relay, round, scope, isUsable ? stored : await reset());
  }

  private constructor(relay: RelayUrl, round: RoundSetup, scope: string, cursor: ScopeCursor) {
    this.relay = relay;
    this.#round = round;
    this.#scope = scope;
    this.#start = cursor;
    this.cursor = cursor;
    // The last round may have ended within a flood, and other readers may know its next pages.
    this.#isFlooded = round.options.olderOnly === true && round.options.passesFloods === true;
  }

  get progressed(): boolean {
    return JSON.stringify(this.cursor) !== JSON.stringify(this.#start);
  }

  /** Whether events are missing above the history that was read. */
  get hasGap(): boolean {
    return this.cursor.newest === 0 || this.cursor.bridge !== undefined;
  }

  async readNewest(): Promise<void> {
    const { options } = this.#round;
    const { newest } = this.cursor;
    const throttle = options.inBackground ? this.#round.throttle : undefined;
    const page = await this.#read(
      {
        since: newest > 0 ? Math.max(0, newest - OVERLAP_SECS) : undefined,
        // One page, unless it only contains wraps from the future.
        maxPages: options.bridgePages,
        more: () => this.#top === 0,
        emptyOk: true,
      },
      async (wraps) => {
        if (!options.inBackground) perfMark('chan.newest page');
        await this.#take(wraps, { throttle });
        if (!options.inBackground) perfMark('chan.newest committed');
      },
    );
    if (page.failed) return;
    // Only an answer tells whether the relay accepts a login that it has refused before.
    if (this.#start.hidden?.some((pubkey) => !this.#hidden.has(pubkey))) return this.#startOver();
    if (this.#top === 0) return;
    if (newest === 0) {
      await this.#save({ newest: this.#top, oldest: page.coveredDownTo, ...(page.exhausted && BOTTOM) });
    } else if (page.reachedBottom || page.coveredDownTo === undefined) {
      await this.#save({ newest: this.#top, bridge: null });
    } else {
      await this.#closeGap(page.coveredDownTo);
    }
  }

  async #startOver(): Promise<void> {
    const { streams } = this.#round;
    this.#start = await resetScopeCursor(this.#scope, streams, { reopen: this.#start.reopen === true });
    this.cursor = this.#start;
    this.#top = 0;
    await this.readNewest();
  }

  async readOlder(): Promise<void> {
    const { context, options } = this.#round;
    const { oldest, exhausted } = this.cursor;
    if (this.isLost || exhausted || oldest === 0 || options.olderPages === 0) return;
    const { community, channel } = context;
    // The store has older messages than the cursor knows of, as after a key change. So there may be gaps anywhere
    // below.
    const below = await queryChannelPage(community.idHex, channel.idHex, { limit: 1, before: oldest }).catch(() => []);
    const mayHaveGaps = below.length > 0;
    const hasNews = await this.#readOlderPages({ maxPages: options.olderPages }, mayHaveGaps);
    const manyPages = { maxPages: MAX_OLDER_PAGES, pageWraps: GAP_WRAPS };
    if (mayHaveGaps && hasNews) {
      this.hasGapBelow = await this.#readOlderPages(manyPages, true, (newCount) => newCount > 0);
    }
    // What members have written lies further down.
    const goesOn = () => this.#isFlooded && !this.isLost && !this.cursor.exhausted;
    if (!options.passesFloods || !goesOn()) return;
    await this.#readOlderPages(manyPages, false, goesOn);
    this.hasGapBelow ||= goesOn();
  }

  /**
   * Resolves to whether there is more, and the last page had anything new to the device. `goesOn`: whether to read
   * another page after one with this many new messages.
   */
  async #readOlderPages(
    options: HistoryOptions,
    countNew: boolean,
    goesOn: (newCount: number) => boolean = () => true,
  ): Promise<boolean> {
    const { inBackground } = this.#round.options;
    let newCount = 0;
    const pages = await this.#read(
      {
        ...options,
        until: this.cursor.oldest,
        more: () => {
          const isWanted = goesOn(newCount);
          newCount = 0;
          return isWanted;
        },
        emptyOk: inBackground,
        onProgress: (coveredDownTo) => this.#save({ oldest: coveredDownTo }),
      },
      async (wraps) => {
        newCount += await this.#take(wraps, { throttle: this.#round.throttle, countNew });
      },
    );
    const isBottom = pages.exhausted || (inBackground && pages.reachedBottom);
    await this.#save({ oldest: pages.coveredDownTo, ...(isBottom && BOTTOM) });
    return newCount > 0 && !pages.reachedBottom && !this.isLost;
  }

  /** Reads what is missing below the newest page. This can include an older gap, with a complete part above it. */
  async #closeGap(coveredDownTo: number): Promise<void> {
    const { newest, bridge } = this.cursor;
    const floor = bridge?.top ?? newest;
    if (coveredDownTo > floor) await this.#saveGap(coveredDownTo);
    if (coveredDownTo > floor && !(await this.#readDown(coveredDownTo, floor))) return;
    if (bridge) {
      await this.#save({ bridge: { top: this.#top, until: bridge.until } });
      if (!(await this.#readDown(bridge.until, newest))) return;
    }
    await this.#save({ newest: this.#top, bridge: null });
  }

  /**
   * Resolves to whether nothing is missing any more between `from` and `floor`. If something is, the cursor records how
   * far the read has come.
   */
  async #readDown(from: number, floor: number): Promise<boolean> {
    const { throttle, options } = this.#round;
    const onProgress = (until: number) => this.#saveGap(until);
    const pages = await this.#read(
      { until: from - 1, since: floor, maxPages: options.bridgePages, pageWraps: GAP_WRAPS, emptyOk: true, onProgress },
      (wraps) => this.#take(wraps, { throttle }),
    );
    return pages.reachedBottom;
  }

  async #saveGap(until: number): Promise<void> {
    await this.#save({ bridge: { top: this.#top, until } });
    await this.#round.noteGap();
  }

  async #read(options: HistoryOptions, onPage: HistoryOptions['onPage']): Promise<HistoryPages> {
    const { context, isRoutine, options: round, signal } = this.#round;
    const { nostr, channel } = context;
    const isPatient = isRoutine && !this.cursor.bridge;
    const isBulk = round.inBackground || this.#isFlooded;
    const pool = isBulk ? patientPool(nostr, 'bulk') : isPatient ? patientPool(nostr) : nostr;
    const pages = await pageChannelHistory(pool, [this.relay], channel, signal, {
      // Once the relay accepts their logins, former streams that it has hidden are read as well.
      freezeRetired: this.#start.exhausted && !this.#start.hidden,
      inBackground: round.inBackground,
      onPage,
      onHidden: (pubkeys) => {
        for (const pubkey of pubkeys) this.#hidden.add(pubkey);
      },
      ...options,
    });
    if (pages.lostRelays.length > 0) this.isLost = true;
    this.isHiding = pages.areHiding && this.#top === 0;
    return pages;
  }

  async #take(wraps: readonly NostrEvent[], options: IntakeOptions): Promise<number> {
    // Wraps that are dated further ahead don't move the cursor.
    const latest = nowSeconds() + OVERLAP_SECS;
    for (const { created_at } of wraps) if (created_at <= latest) this.#top = Math.max(this.#top, created_at);
    const { intake } = this.#round;
    const newCount = await intake.take(wraps, { ...options, reopen: this.#start.reopen });
    // The rest of the second in which a page ends comes separately, and is often short.
    if (wraps.length >= LONG_PAGE) this.#isFlooded = intake.isFlood(wraps) ?? this.#isFlooded;
    return newCount;
  }

  async #save(patch: ScopeCursorPatch): Promise<void> {
    const { signal, intake, streams } = this.#round;
    if (signal.aborted) return;
    const answer = { relays: [this.relay], askedMs: this.#startMs, isStored: !intake.storeFailed };
    const move = (cursor?: ScopeCursor) => mergeScopeCursor(cursor, { ...patch, streams, hidden: [...this.#hidden] });
    const cursor = await scopeCursors.advance(this.#scope, answer, move);
    // If the relay has hidden messages, this round still ends as usual, and the next one reads the same again.
    if (answer.isStored) this.cursor = cursor ?? move(this.cursor);
  }
}

/** By now, all wraps that were seen are also stored, so none has to be opened again. */
const BOTTOM: ScopeCursorPatch = { exhausted: true, reopen: false };
