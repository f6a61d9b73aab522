import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';

export type HistoryPool = Pick<RelayPool, 'relay'>;
export type HistoryChannel = Pick<CommunityChannel, 'streams'>;

/** What a channel is synced with. */
export interface ChannelSyncContext {
  readonly nostr: HistoryPool;
  readonly community: Community;
  readonly channel: Pick<CommunityChannel, 'idHex' | 'name' | 'streams'>;
}

export interface ChannelRoundOptions {
  /** For what has come since the last round. */
  readonly bridgePages: number;
  /** For history below what was read before. */
  readonly olderPages: number;
  /** Nobody is looking at the channel. */
  readonly inBackground: boolean;
  /** What has come since is left to the live subscription and other rounds. */
  readonly olderOnly?: boolean;
}
