import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';

/** Events that wake the device: those that match the filter on any of the relays. */
export interface PushWatch {
  /** The prefix tells what is watched; see `pushWatchPlane`. */
  readonly id: string;
  readonly relays: readonly RelayUrl[];
  readonly filter: NostrFilter;
}

/** One registration at a backend, which delivers events that match any of the filters on any of the relays. */
export interface PushServiceSubscription {
  readonly filters: readonly NostrFilter[];
  readonly relays: readonly RelayUrl[];
}

/** What a backend accepts. */
export interface PushLimits {
  readonly subscriptions: number;
  /** Per subscription, like `relays`. */
  readonly filters: number;
  readonly relays: number;
  /** Length of each list in a filter. */
  readonly list: number;
  /** Size of all subscriptions together, as JSON. */
  readonly bytes?: number;
}

/** A relay group that may notify. */
export interface LeveledGroup {
  readonly relay: RelayUrl;
  readonly groupId: string;
  readonly level: 'all' | 'mentions' | 'answers';
}
