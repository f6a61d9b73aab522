import { BoundedMap } from '../bounded-map.ts';
import { getActivePubkey } from '../config/active-account.ts';
import { setDatabaseLost } from './new-database.ts';

export interface Copy {
  /** Undefined if the entry was deleted, or is being read. */
  readonly value: unknown;
  /** Whether this page made the change while there was no database. */
  readonly isUnsaved?: boolean;
}

/** Stands in for `EntriesOnlyHere` until that is loaded, and then passes on what the page has written so far. */
export class EarlyChanges {
  /** Bounded, because pages without a login and workers never load `EntriesOnlyHere`. */
  readonly copies = new BoundedMap<string, Copy>(1_000);

  note(key: string, value: unknown, isUnsaved?: boolean): void {
    this.copies.renew(key, { value, isUnsaved });
  }

  /** The next request opens the connection again. Before the login, nothing has been read that could be lost. */
  reopen(): void {
    setDatabaseLost(getActivePubkey() !== null);
  }

  restore(): void {}
}
