// What a relay decides for itself: who may write there, who may read what, and what follows from it.
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';

/** The keys that have logged in on a socket. */
export type Logins = ReadonlySet<string>;

export interface HouseRules {
  /** What the relay's document (NIP-11) says beside what it says of every relay. */
  readonly information: Readonly<Record<string, unknown>>;
  /** The reason, unless the event is welcome. */
  refuseEvent(event: NostrEvent, logins: Logins): string | undefined;
  /** The reason, unless the request gets its answer. What the reader may not see is missing there anyway. */
  refuseRequest(filters: readonly NostrFilter[], logins: Logins): string | undefined;
  mayRead(event: NostrEvent, logins: Logins): boolean;
  /** Does what an event asks for, once it has been taken. */
  follow(event: NostrEvent): void;
  /** What it tells though no relay keeps it. */
  passingEvents?(filters: readonly NostrFilter[], logins: Logins): readonly NostrEvent[];
  /** Answers a web request, or returns false when it knows no such page. */
  answerHttp?(request: IncomingMessage, response: ServerResponse): boolean;
}

/** What the rules can do with the events of their relay. */
export interface EventShelf {
  readonly events: readonly NostrEvent[];
  find(id: string): NostrEvent | undefined;
  add(...events: readonly NostrEvent[]): void;
  /** For good: nobody can bring it back. */
  remove(event: NostrEvent): void;
}
