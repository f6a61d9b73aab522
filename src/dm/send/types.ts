import type { LoginMethod } from '#src/core/contracts/account.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Signer } from '#src/core/contracts/signer.ts';

/** Something written in a conversation that has not reached everybody, the account's other devices included. */
export interface DmOutboxEntry {
  /** The rumor that the person sees as sent or not. */
  readonly id: EventId;
  readonly viewer: Pubkey;
  readonly method: LoginMethod;
  readonly peers: readonly Pubkey[];
  /** Sent one after another. An edit is a new message and the deletion of the old one. */
  readonly rumors: readonly Rumor[];
  /** The message that this one replaces, if that had been sent. */
  readonly replaces?: EventId;
  readonly firstContact: boolean;
  /** The others have it when nothing is left but the copy for the account's own devices. */
  readonly state: 'sending' | 'failed' | 'arrived';
  /**
   * By rumor and reader. A seal is signed once; the wrap around it is made anew for each try, since readers ask only for
   * what is dated within the last days.
   */
  readonly seals: Readonly<Record<string, NostrEvent>>;
  /** The same names, for those that have arrived. */
  readonly taken: readonly string[];
  readonly writtenMs: number;
}

/** How an account's messages get out. */
export interface DmDelivery {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly signer: Signer;
  readonly self: Pubkey;
  readonly method: LoginMethod;
  readonly ownRelays: readonly RelayUrl[];
  /** Where somebody wants their messages; nothing when they have not said. Fails when nobody could tell. */
  readonly inboxRelaysOf: (pubkey: Pubkey) => Promise<readonly RelayUrl[]>;
}
