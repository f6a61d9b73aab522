import type { NostrEvent, NostrFilter } from './events.ts';
import type { RelayUrl } from './ids.ts';

export type RelayMessage =
  | readonly ['EVENT', subscriptionId: string, event: NostrEvent]
  | readonly ['EOSE', subscriptionId: string]
  | readonly ['CLOSED', subscriptionId: string, reason: string];

/**
 * When a request may leave. `first`: the live subscription, before all others. `later`: nobody waits for the answer, so it
 * shares a message with others, and may leave some seconds later. `bulk`: one of many such, which slow down only for
 * relays that count them. Otherwise somebody waits, and it leaves at once.
 */
export type RequestTurn = 'first' | 'later' | 'bulk';

export interface RequestOptions {
  readonly signal?: AbortSignal;
  readonly turn?: RequestTurn | undefined;
  /** How long a relay may take to send all it has, once the request has had its turn. */
  readonly timeoutMs?: number | undefined;
  /** The same for long answers: how long it may send nothing before it has sent all. */
  readonly silentMs?: number | undefined;
  /** The reader stays for what is new. */
  readonly isLasting?: boolean | undefined;
  /** For several relays: how many milliseconds the others get once the first has sent all it has. */
  readonly eoseTimeout?: number;
}

/** Reads and writes through one relay, or through a set that acts as one. */
export interface RelayClient {
  /** Best effort, for screens. Who writes a replaceable list reads with `queryRelaySet` instead. */
  query(filters: readonly NostrFilter[], options?: RequestOptions): Promise<NostrEvent[]>;
  /** Fails when the relay did not answer to the end. */
  queryStrict(filters: readonly NostrFilter[], options?: RequestOptions): Promise<NostrEvent[]>;
  req(
    filters: readonly NostrFilter[],
    options?: RequestOptions & { readonly cache?: boolean },
  ): AsyncIterable<RelayMessage>;
  /** Resolves when the relay has accepted the event, fails with its reason otherwise. */
  event(event: NostrEvent, options?: RequestOptions): Promise<void>;
}

export interface RelayPool extends Omit<RelayClient, 'queryStrict'> {
  /** Which relays a request asks that names none. */
  routeOf(filters: readonly NostrFilter[]): readonly RelayUrl[];
  relay(url: string): RelayClient;
  group(urls: readonly string[]): RelayClient;
  /**
   * The way to relays that nobody has chosen yet, such as those that a link names: there the account stays unknown until
   * somebody asks for them in earnest, and addresses in private networks are refused.
   */
  readonly asGuest: Pick<RelayPool, 'relay'>;
  /** `heardMs`: when a relay has said something for the last time, by the steady clock. */
  readonly relays: ReadonlyMap<RelayUrl, { readonly heardMs: number }>;
  close(): Promise<void>;
}
