// Loads a channel for the screen that shows it.
import type { QueryClient } from '@tanstack/react-query';
import type { ChannelId, CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { channelSyncTopic } from '#src/core/names/wire-scopes.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { restartSyncTopic } from '#src/core/sync/sync-scheduler.ts';
import { forgetUnmatchedChatWraps } from '#src/community/sync/opening/opened-wraps.ts';
import { secretStreamKeys } from '#src/community/sync/channels/living-streams.ts';
import { clearScopeExhausted } from '#src/community/sync/history/scope-cursor-store.ts';
import { channelStreamsSignature } from '#src/community/sync/history/channel-sources.ts';
import { type Throttle, throttled } from '#src/community/sync/history/throttle.ts';
import { persistTimelineSnapshot } from '#src/community/sync/store/local/timeline-snapshots.ts';
import { ChannelPager } from './channel-pager.ts';
import type { ChannelSource } from './fetch-channel-wraps.ts';
import { LoadedRows, type Rows } from './loaded-rows.ts';
import { NewestRows } from './newest-rows.ts';

const SNAPSHOT_MS = 2_000;

export class ChannelReader {
  readonly loaded: LoadedRows;
  readonly newest: NewestRows;
  readonly pager: ChannelPager;
  readonly #snapshots: Throttle;
  #shown: Rows = [];

  constructor(
    queryClient: QueryClient,
    viewer: Pubkey | undefined,
    communityIdHex: CommunityId,
    channelIdHex: ChannelId,
  ) {
    this.loaded = new LoadedRows(queryClient, communityIdHex, channelIdHex);
    this.pager = new ChannelPager(this.loaded);
    this.newest = new NewestRows(this.loaded, viewer, {
      onRead: () => this.pager.publish(),
      mayLetGo: () => this.pager.mayLetGo(),
    });
    this.#snapshots = throttled(SNAPSHOT_MS, () => {
      // Without a snapshot, the next start is only slower.
      if (viewer) void persistTimelineSnapshot(viewer, channelIdHex, this.#shown).catch(() => {});
    });
  }

  /** Subscribes to the channel. The returned function also aborts all requests. */
  open(): Release {
    const unwatch = this.newest.watch();
    return () => {
      unwatch();
      this.pager.reset();
      this.#snapshots.flush();
    };
  }

  /** Stores the visible rows for the next visit. */
  noteShown(rows: Rows): void {
    if (rows.length === 0) return;
    this.#shown = rows;
    this.#snapshots.ring();
  }

  /** The messages in the address are kept, no matter how old they are. */
  setFocus(ids: readonly EventId[]): void {
    this.loaded.focusIds = ids;
  }

  setSource(source: ChannelSource): void {
    const before = this.loaded.source;
    this.loaded.source = source;
    // Relays may require a login with the channel's keys.
    registerStreamAuthKeys(secretStreamKeys(source.channel), source.community.relays);
    if (!before || channelStreamsSignature(before.channel) === channelStreamsSignature(source.channel)) return;
    // With new keys, messages that couldn't be decrypted before may be readable.
    const { channelIdHex } = this.loaded;
    this.loaded.hasMore = true;
    forgetUnmatchedChatWraps();
    void clearScopeExhausted(channelIdHex);
    restartSyncTopic(channelSyncTopic(channelIdHex));
    this.newest.refresh();
  }
}
