// What features request from the live subscription, and how they handle its events.
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { NotifyCandidate } from './notify-candidates.ts';

/** What a feature wants to receive from a relay. */
export interface WireInput {
  readonly relay: string;
  readonly filters: readonly NostrFilter[];
  /** The relay is named only by strangers, so the account doesn't log in there. */
  readonly asGuest?: boolean;
}

interface WireSubscription {
  readonly relay: RelayUrl;
  readonly filters: readonly NostrFilter[];
  /** All features request this relay as a guest. */
  readonly asGuest?: true;
}

/** Everything that is subscribed to. Plans with equal `sig` request the same. */
export interface WireSpec {
  /** One per relay, sorted by address. */
  readonly subs: readonly WireSubscription[];
  readonly sig: string;
}

/** The source of a batch of events. */
export interface WireSource {
  /** True for new events, false while the device is catching up. */
  readonly live: boolean;
  /** Absent for events from a push message. */
  readonly relay?: RelayUrl;
  /** Call it if it turns out later that something couldn't be stored, so that the relay sends it again. */
  readonly onLost?: () => void;
  /**
   * Call it for events that can only be processed later. The relay doesn't count as read until the promise has settled,
   * but other events don't wait for it.
   */
  readonly onDelayed?: (rest: Promise<unknown>) => void;
}

export interface WireOutcome {
  /** Scopes that have changed, for the code that displays them. */
  readonly scopes?: Iterable<string>;
  /** Events that may be worth a notification. */
  readonly candidates?: readonly NotifyCandidate[];
  /** Something couldn't be stored, so the relay has to send it again. */
  readonly incomplete?: boolean;
}

export interface WireHandler {
  /** Whether the event belongs to this feature. */
  readonly accepts: (event: NostrEvent) => boolean;
  /** Gets all accepted events of a batch, in order. */
  readonly take: (events: readonly NostrEvent[], source: WireSource) => Promise<WireOutcome>;
}

/** Maps Unix seconds, as text, to the tag keys whose events had been read completely by then. */
export type BootRecord = Readonly<Record<string, readonly string[]>>;
