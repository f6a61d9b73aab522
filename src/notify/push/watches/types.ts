import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';

/** One sort of traffic on one set of relays that wakes the device. */
export interface PushWatch {
  /** Its beginning says what it watches; see `pushWatchPlane`. */
  readonly id: string;
  readonly relays: readonly RelayUrl[];
  readonly filter: NostrFilter;
}

/** What a backend registers: it delivers what matches any filter on any of the relays. */
export interface PushServiceSubscription {
  readonly filters: readonly NostrFilter[];
  readonly relays: readonly RelayUrl[];
}

/** How much one backend takes. */
export interface PushLimits {
  readonly subscriptions: number;
  /** In one subscription, like `relays`. */
  readonly filters: number;
  readonly relays: number;
  /** Values in one list of a filter. */
  readonly list: number;
  /** Of all subscriptions together, as JSON. */
  readonly bytes?: number;
}

/** A group on a relay that may notify. */
export interface LeveledGroup {
  readonly relay: RelayUrl;
  readonly groupId: string;
  readonly level: 'all' | 'mentions' | 'answers';
}
