// The rules of a relay: who may write, who may read what, and how the relay reacts to events.
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';

/** The public keys that have logged in on a socket. */
export type Logins = ReadonlySet<string>;

export interface HouseRules {
  /** Additional fields of the relay's information document (NIP-11). */
  readonly information: Readonly<Record<string, unknown>>;
  /** Returns the reason if the event is refused. */
  refuseEvent(event: NostrEvent, logins: Logins): string | undefined;
  /**
   * Returns the reason if the request is refused. An accepted request only gets events for which `mayRead` returns
   * true.
   */
  refuseRequest(filters: readonly NostrFilter[], logins: Logins): string | undefined;
  mayRead(event: NostrEvent, logins: Logins): boolean;
  /** Carries out what an accepted event requests. */
  follow(event: NostrEvent): void;
  /** Events that match the filters although the relay doesn't store them. */
  passingEvents?(filters: readonly NostrFilter[], logins: Logins): readonly NostrEvent[];
  /** Answers an HTTP request, or returns false if the path is unknown. */
  answerHttp?(request: IncomingMessage, response: ServerResponse): boolean;
}

/** What rules can do with the events of their relay. */
export interface EventShelf {
  readonly events: readonly NostrEvent[];
  find(id: string): NostrEvent | undefined;
  add(...events: readonly NostrEvent[]): void;
  /** Deletes the event permanently: the relay won't accept it again. */
  remove(event: NostrEvent): void;
}
