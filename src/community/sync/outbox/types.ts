import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId, EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';

/** A message, reply or poll that this device has written and that no relay is known to hold yet. */
export interface ChannelOutboxEntry {
  readonly rumorId: EventId;
  /** The account that sends it. */
  readonly viewer: Pubkey;
  readonly communityIdHex: CommunityId;
  readonly channelIdHex: ChannelId;
  readonly kind: number;
  readonly content: string;
  /** Without the time, which `ms` holds. */
  readonly tags: string[][];
  readonly ms: number;
  readonly createdAt: number;
  /** The channel's epoch, in decimal. */
  readonly epoch: string;
  readonly state: 'signing' | 'sending' | 'verifying' | 'failed';
  /** Those of the community when it was sent. */
  readonly relays: readonly RelayUrl[];
  readonly updatedAt: number;
  /** The relays' time was not known when it was written. No relay has seen the message then. */
  readonly isUndated?: boolean;
  /** Absent until it is signed. */
  readonly wrap?: NostrEvent;
  /** When to ask the relays whether they hold it, in milliseconds. */
  readonly verifyAt?: number;
  /** The relays that accepted it. */
  readonly acked?: readonly RelayUrl[];
  /** How often it was sent again because no relay held it. */
  readonly verifyAttempts?: number;
}

/** What a row shows; nothing while all goes well. */
export type SendState = 'pending' | 'failed';
