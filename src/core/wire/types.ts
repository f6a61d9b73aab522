// What features ask of the live subscription, and what they make of the events that it brings.
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { NotifyCandidate } from './notify-candidates.ts';

/** What a feature wants to hear from a relay. */
export interface WireInput {
  readonly relay: string;
  readonly filters: readonly NostrFilter[];
  /** Only strangers have named the relay, so it doesn't learn whose device this is. */
  readonly asGuest?: boolean;
}

interface WireSubscription {
  readonly relay: RelayUrl;
  readonly filters: readonly NostrFilter[];
  /** Nobody but guests asks for the relay. */
  readonly asGuest?: true;
}

/** Everything that is subscribed to. Two plans with the same `sig` ask for the same. */
export interface WireSpec {
  /** One a relay, in the order of their addresses. */
  readonly subs: readonly WireSubscription[];
  readonly sig: string;
}

/** Where a batch of events comes from. */
export interface WireSource {
  /** They have just happened. Otherwise the device is catching up. */
  readonly live: boolean;
  /** Absent for events that a push message carried. */
  readonly relay?: RelayUrl;
  /** For what turns out only later: something could not be kept, so the relay has to send it again. */
  readonly onLost?: () => void;
  /** For what can be taken in only later. Until then the relay doesn't count as read, and nothing else waits. */
  readonly onDelayed?: (rest: Promise<unknown>) => void;
}

export interface WireOutcome {
  /** What has changed, for those who show it. */
  readonly scopes?: Iterable<string>;
  /** What may be worth a notification. */
  readonly candidates?: readonly NotifyCandidate[];
  /** Something could not be kept, so the relay has to send it again. */
  readonly incomplete?: boolean;
}

export interface WireHandler {
  /** Whether the event is this feature's. */
  readonly accepts: (event: NostrEvent) => boolean;
  /** Gets all accepted events of a batch, in their order. */
  readonly take: (events: readonly NostrEvent[], source: WireSource) => Promise<WireOutcome>;
}

/** Unix seconds, as texts, to the tag keys whose events had been read completely by then. */
export type BootRecord = Readonly<Record<string, readonly string[]>>;
