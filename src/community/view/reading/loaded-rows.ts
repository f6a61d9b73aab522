// The loaded rows of a channel, and how far they reach. They are in the query cache, to which sending also adds
// messages, and are kept when the screen is closed.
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
  /** `undefined` until the community's entries are loaded. */
  source: ChannelSource | undefined;
  /** The message in the address, or the first one of a thread. */
  focusIds: readonly EventId[] = [];
  /** Whether there may be messages below the floor. */
  hasMore = true;
  /** Messages older than this second still have to be fetched, although even older ones are present. */
  gapEndSecs: number | undefined;

  constructor(queryClient: QueryClient, communityIdHex: CommunityId, channelIdHex: ChannelId) {
    this.#queryClient = queryClient;
    this.communityIdHex = communityIdHex;
    this.channelIdHex = channelIdHex;
  }

  /** `undefined` until the channel has been loaded once. */
  get rows(): Rows | undefined {
    return this.#queryClient.getQueryData<Rows>(channelQueryKey(this.channelIdHex));
  }

  /** There are no gaps between here and the latest message. */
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
