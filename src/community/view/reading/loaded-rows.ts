// The rows of a channel that this page has, and how far they reach. They stand in the query cache, where sending puts its
// own, and outlast the screen.
import type { QueryClient } from '@tanstack/react-query';
import type { ChannelId, CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import {
  changeChannelRows,
  channelQueryKey,
  type ChannelRow,
  mergeChannelRows,
} from '#src/community/sync/send/channel-rows.ts';
import type { ChannelFloor } from './channel-floor.ts';
import type { ChannelSource } from './fetch-channel-wraps.ts';

export type Rows = readonly ChannelRow[];

const floors = new Map<ChannelId, ChannelFloor>();

export class LoadedRows {
  readonly #queryClient: QueryClient;
  readonly communityIdHex: CommunityId;
  readonly channelIdHex: ChannelId;
  /** Absent until the community's entries have been read. */
  source: ChannelSource | undefined;
  /** What the address names: a message, or the first one of a thread. */
  focusIds: readonly EventId[] = [];
  /** There may be something below the floor. */
  hasMore = true;
  /** Messages from before this second are still to be fetched, though older ones are here. */
  gapEndSecs: number | undefined;

  constructor(queryClient: QueryClient, communityIdHex: CommunityId, channelIdHex: ChannelId) {
    this.#queryClient = queryClient;
    this.communityIdHex = communityIdHex;
    this.channelIdHex = channelIdHex;
  }

  /** Nothing until the channel has been read once. */
  get rows(): Rows | undefined {
    return this.#queryClient.getQueryData<Rows>(channelQueryKey(this.channelIdHex));
  }

  /** From here up to the newest message nothing is missing. */
  get floor(): ChannelFloor | undefined {
    return floors.get(this.channelIdHex);
  }

  set floor(floor: ChannelFloor | undefined) {
    registerExitReset('channel floors', () => floors.clear());
    if (floor) floors.set(this.channelIdHex, floor);
    else floors.delete(this.channelIdHex);
  }

  add(added: Rows): void {
    this.change((rows) => this.merge(rows, added));
  }

  change(change: (rows: Rows) => Rows): void {
    changeChannelRows(this.#queryClient, this.channelIdHex, change);
  }

  merge(...lists: readonly Rows[]): Rows {
    return mergeChannelRows(...lists);
  }
}
