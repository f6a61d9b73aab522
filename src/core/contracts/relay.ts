import type { NostrEvent, NostrFilter } from './events.ts';
import type { RelayUrl } from './ids.ts';

export type RelayMessage =
  | readonly ['EVENT', subscriptionId: string, event: NostrEvent]
  /** `hidden`: streams and accounts whose events may be missing, because the relay hasn't accepted their logins. */
  | readonly ['EOSE', subscriptionId: string, hidden?: readonly string[]]
  | readonly ['CLOSED', subscriptionId: string, reason: string];

/**
 * The priority of a request. `first`: the live subscription, sent before all others. `later`: nobody waits for the
 * answer, so the request may be delayed by some seconds and share a message with others. `bulk`: one of many such
 * requests, slowed down only for relays that limit the rate. Without a turn, the user waits for the answer and the
 * request is sent immediately.
 */
export type RequestTurn = 'first' | 'later' | 'bulk';

export interface RequestOptions {
  readonly signal?: AbortSignal;
  readonly turn?: RequestTurn | undefined;
  /** How long a relay may take to send all it has, counted from when the request was sent. */
  readonly timeoutMs?: number | undefined;
  /** For long answers: how long the relay may stay silent before it has sent everything. */
  readonly silentMs?: number | undefined;
  /** The reader also wants new events after the stored ones. */
  readonly isLasting?: boolean | undefined;
  /** Until the answer has come, the user sees nothing. So the request isn't held back to share a message with others. */
  readonly isUrgent?: boolean | undefined;
  /** The reader checks the ids of wraps itself, for example in workers. */
  readonly checksIds?: boolean | undefined;
  /** Called with the length of each event before it is parsed. If it returns false, the request fails. */
  readonly accepts?: ((chars: number) => boolean) | undefined;
  /** For several relays: how many milliseconds the others get once the first has sent all it has. */
  readonly eoseTimeout?: number;
}

/** Reads and writes through one relay, or through a set that acts as one. */
export interface RelayClient {
  /** Best effort, for screens. Before writing a replaceable list, use `queryRelaySet` instead. */
  query(filters: readonly NostrFilter[], options?: RequestOptions): Promise<NostrEvent[]>;
  /** Rejects when the relay didn't answer completely. */
  queryStrict(filters: readonly NostrFilter[], options?: RequestOptions): Promise<NostrEvent[]>;
  req(
    filters: readonly NostrFilter[],
    options?: RequestOptions & { readonly cache?: boolean },
  ): AsyncIterable<RelayMessage>;
  /** Resolves when the relay has accepted the event, rejects with the relay's reason otherwise. */
  event(event: NostrEvent, options?: RequestOptions): Promise<void>;
}

export interface RelayPool extends Omit<RelayClient, 'queryStrict'> {
  /** The relays to which events are sent that name none. */
  readonly writeRelays: readonly RelayUrl[];
  /** The relays queried by a request that names none. */
  routeOf(filters: readonly NostrFilter[]): readonly RelayUrl[];
  /** Connects to the relays that most requests go to, ahead of the first one. */
  connect(): void;
  relay(url: string): RelayClient;
  group(urls: readonly string[]): RelayClient;
  /**
   * For relays that the user hasn't chosen, such as those named in a link. The account doesn't log in there until the
   * relay is also used through `relay`, and addresses in private networks are refused.
   */
  readonly asGuest: Pick<RelayPool, 'relay'>;
  /** `heardMs`: when the relay last sent anything, on the steady clock. */
  readonly relays: ReadonlyMap<RelayUrl, { readonly heardMs: number }>;
  close(): Promise<void>;
}
