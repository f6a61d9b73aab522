import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId, EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';

/** A message, reply or poll sent from this device that isn't confirmed by any relay yet. */
export interface ChannelOutboxEntry {
  readonly rumorId: EventId;
  /** The sender's account. */
  readonly viewer: Pubkey;
  readonly communityIdHex: CommunityId;
  readonly channelIdHex: ChannelId;
  readonly kind: number;
  readonly content: string;
  /** Without the "ms" tag; `ms` has the time. */
  readonly tags: string[][];
  readonly ms: number;
  readonly createdAt: number;
  /** The channel's epoch as a decimal string. */
  readonly epoch: string;
  readonly state: 'signing' | 'sending' | 'verifying' | 'failed';
  /** The community's relays when it was sent. */
  readonly relays: readonly RelayUrl[];
  readonly updatedAt: number;
  /** Whether relay time wasn't known when it was written. No relay has received it in that case. */
  readonly isUndated?: boolean;
  /** `undefined` until signed. */
  readonly wrap?: NostrEvent;
  /** When to check whether relays have it, in milliseconds. */
  readonly verifyAt?: number;
  /** The relays that accepted it. */
  readonly acked?: readonly RelayUrl[];
  /** How often it was sent again because no relay had it. */
  readonly verifyAttempts?: number;
}

/** The state shown at a message. `undefined` if it was sent or is being sent normally. */
export type SendState = 'pending' | 'failed';
