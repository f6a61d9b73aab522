// Keeps a channel's latest messages in sync with the device's store: shows new ones immediately, and reloads when the
// store has changed, even in another tab.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { channelCursorScope, channelHistoryScope, channelScope, parkedScope } from '#src/core/names/wire-scopes.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { ScopeCursor } from '#src/community/sync/history/scope-cursor.ts';
import { loadScopeCursor } from '#src/community/sync/history/scope-cursor-store.ts';
import { channelStreamsSignature } from '#src/community/sync/history/channel-sources.ts';
import { throttled } from '#src/community/sync/history/throttle.ts';
import type { ChannelRow } from '#src/community/sync/send/channel-rows.ts';
import { queryChannelBefore, queryChannelPage } from '#src/community/sync/store/channel-queries.ts';
import { toChannelRumor, toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import { liveChannelRumors, subscribeChannelRumors } from '#src/community/sync/store/live-rows.ts';
import { consumeSnapshotSeed } from '#src/community/sync/store/local/timeline-snapshots.ts';
import { loadParkedWraps, removeParkedWraps } from '#src/community/sync/store/parked-wraps.ts';
import { ABOVE_ALL, type ChannelFloor, floorOf, holdsFloor, lowerFloor } from './channel-floor.ts';
import { letGoBelow } from './let-go-below.ts';
import type { LoadedRows, Rows } from './loaded-rows.ts';

const loadOpening = lazyModule('following', () => import('#src/community/sync/opening/open-chat-batch.ts'));

const PAGE_ROWS = 100;
const REFRESH_MS = 500;
/** If many messages arrive, they are added in batches, because each change folds the whole list again. */
const RUSH_MS = 100;
/** The number of extra rows to keep for a user who follows the latest messages. */
const SPARE_ROWS = 100;
/** If more messages than this were missed, the list starts over instead. */
const MAX_REJOINED = 500;

interface PagerCalls {
  readonly onRead: () => void;
  /** Whether old rows can be dropped. */
  readonly mayLetGo: () => boolean;
}

export class NewestRows {
  readonly #loaded: LoadedRows;
  readonly #viewer: Pubkey | undefined;
  readonly #pager: PagerCalls;
  readonly #refreshes = throttled(REFRESH_MS, () => void this.#enqueue(() => this.#refresh()));
  readonly #additions = throttled(RUSH_MS, () => this.#loaded.add(this.#waiting.splice(0)));
  /** Received messages that aren't shown yet. */
  readonly #waiting: ChannelRow[] = [];
  /** Makes reads run one after another. */
  #turn: Promise<unknown> = Promise.resolve();
  /** Rows received since the last read started. */
  #arrived: Rows = [];
  /** Messages may have arrived before the first read without being noticed. */
  #wasAway = true;

  constructor(loaded: LoadedRows, viewer: Pubkey | undefined, pager: PagerCalls) {
    this.#loaded = loaded;
    this.#viewer = viewer;
    this.#pager = pager;
  }

  watch(): Release {
    this.#wasAway = true;
    const releases = [
      subscribeChannelRumors(this.#loaded.channelIdHex, (rows) => this.#take(rows)),
      subscribeWireScopes((scopes) => {
        if (this.#scopes().some((scope) => scopes.has(scope))) this.refresh();
      }),
    ];
    return () => {
      for (const release of releases) release();
      this.#additions.flush();
    };
  }

  refresh(): void {
    this.#refreshes.ring();
  }

  /** Used by the query: returns the loaded rows and updates them in the background. */
  async read(): Promise<Rows> {
    const { rows } = this.#loaded;
    if (rows) {
      this.refresh();
      return rows;
    }
    this.#loaded.floor = undefined;
    return this.#enqueue(async () => (await this.#readStore())(this.#loaded.rows ?? []));
  }

  /**
   * Ignores rows below the floor, which are loaded when the user scrolls there. They also arrive while history is
   * synced in the background.
   */
  #take(rows: Rows): void {
    const from = this.#loaded.floor?.until ?? 0;
    const wanted = this.#asStored(rows.filter(({ createdAt }) => createdAt >= from));
    if (wanted.length === 0) return;
    this.#arrived = [...this.#arrived, ...wanted];
    this.#waiting.push(...wanted);
    this.#additions.ringAtOnce();
  }

  /** Converts rows to the form that the store returns, so that reloading changes nothing. */
  #asStored(rows: Rows): Rows {
    return rows.map((row) => toChannelRumor(toUnsignedEvent(row), this.#loaded.channelIdHex));
  }

  #scopes(): string[] {
    const { channelIdHex, source } = this.#loaded;
    const streams = source?.channel.streams ?? [];
    const ofChannel = [channelScope, channelHistoryScope, channelCursorScope].map((scopeOf) => scopeOf(channelIdHex));
    return [...ofChannel, ...streams.map(({ group }) => parkedScope(group.pk))];
  }

  #enqueue<Result>(read: () => Promise<Result>): Promise<Result> {
    const turn = this.#turn.then(read);
    this.#turn = turn.catch(() => {});
    return turn;
  }

  async #refresh(): Promise<void> {
    if (this.#loaded.rows) this.#loaded.change(await this.#readStore());
  }

  /**
   * Resolves to a function that updates the visible rows. Never rejects: without a store, the rows come from relays.
   */
  async #readStore(): Promise<(shown: Rows) => Rows> {
    const loaded = this.#loaded;
    const { channelIdHex, communityIdHex } = loaded;
    this.#arrived = this.#asStored(liveChannelRumors(channelIdHex));
    const page = await queryChannelPage(communityIdHex, channelIdHex, { limit: PAGE_ROWS }).catch(() => []);
    const pageFloor = floorOf(page);
    const isSeeded = this.#viewer !== undefined && consumeSnapshotSeed(this.#viewer, channelIdHex);
    const floor = isSeeded ? undefined : loaded.floor;
    const between = floor && pageFloor ? await this.#readBetween(pageFloor, floor) : [];
    const goesOn = !isSeeded && between !== undefined;
    const isLong = pageFloor !== undefined && (loaded.rows?.length ?? 0) > page.length + SPARE_ROWS;
    const mayLetGo = () => goesOn && isLong && this.#pager.mayLetGo();
    const floorWhen = (letsGo: boolean) => lowerFloor(goesOn && !letsGo ? loaded.floor : undefined, pageFloor);
    const floorBefore = loaded.floor;
    const letGo = mayLetGo();
    const cursor = await loadScopeCursor(channelIdHex);
    const hasMore = await this.#hasMore(cursor, floorWhen(letGo));
    // If the user has started to scroll up, old rows are kept.
    const newFloor = letGo && mayLetGo() ? pageFloor : undefined;
    // If the user has loaded older messages in the meantime, those results are more accurate.
    if (loaded.floor === floorBefore) loaded.hasMore = hasMore;
    loaded.floor = floorWhen(newFloor !== undefined);
    loaded.gapEndSecs = cursor?.bridge?.until;
    this.#wasAway = false;
    this.#pager.onRead();
    void this.#openParked().catch(() => {}); // They stay parked.
    return (shown) => {
      const kept = newFloor ? letGoBelow(shown, newFloor, loaded.focusIds) : shown;
      return loaded.merge(goesOn ? kept : [], page, between ?? [], this.#arrived);
    };
  }

  /** The messages between the newest page and the rows loaded before; `undefined` if there are too many. */
  async #readBetween(page: ChannelFloor, known: ChannelFloor): Promise<Rows | undefined> {
    const { channelIdHex, communityIdHex, rows = [] } = this.#loaded;
    if (page.until <= known.until || (!this.#wasAway && holdsFloor(rows, page))) return [];
    const range = { until: page.until, skip: page.ids, since: known.until, limit: MAX_REJOINED };
    const between = await queryChannelBefore(communityIdHex, channelIdHex, range).catch(() => undefined);
    return between?.full ? undefined : between?.events;
  }

  async #hasMore(cursor: ScopeCursor | undefined, { ids, until }: ChannelFloor = ABOVE_ALL): Promise<boolean> {
    const { channelIdHex, communityIdHex, hasMore, source } = this.#loaded;
    const isRead = cursor && source && cursor.newest > 0 && cursor.streams === channelStreamsSignature(source.channel);
    // Without a cursor, the last relay query determines this.
    if (isRead ? !cursor.exhausted : hasMore) return true;
    const below = { until, skip: ids, limit: 1 };
    return queryChannelBefore(communityIdHex, channelIdHex, below).then(
      ({ full }) => full,
      () => false,
    );
  }

  /** Decrypts wraps that arrived before their keys. */
  async #openParked(): Promise<void> {
    const { communityIdHex, source } = this.#loaded;
    if (!source) return;
    const wraps = await loadParkedWraps(source.channel.streams.map(({ group }) => group.pk));
    if (wraps.length === 0) return;
    const { openChatBatch } = await loadOpening();
    const rows = await openChatBatch(wraps, source.channel);
    if (rows.length === 0 || !(await ingestChannelMessages(communityIdHex, rows))) return;
    await removeParkedWraps(rows.map(({ wrapId }) => wrapId));
  }
}
