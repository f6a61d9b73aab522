import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';

export type HistoryPool = Pick<RelayPool, 'relay'>;
export type HistoryChannel = Pick<CommunityChannel, 'streams'>;

/** What is needed to sync a channel. */
export interface ChannelSyncContext {
  readonly nostr: HistoryPool;
  readonly community: Community;
  readonly channel: Pick<CommunityChannel, 'idHex' | 'name' | 'streams'>;
}

export interface ChannelRoundOptions {
  /** Limit for messages newer than the last round. */
  readonly bridgePages: number;
  /** Limit for history older than what has been read. */
  readonly olderPages: number;
  /** Whether the channel isn't visible. */
  readonly inBackground: boolean;
  /** Whether to read on through floods by people who were locked out. Only for screens, because they can be endless. */
  readonly passesFloods?: boolean;
  /** Skip newer messages, which the live subscription and other rounds handle. */
  readonly olderOnly?: boolean;
}
