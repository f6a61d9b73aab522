import type { LoginMethod } from '#src/core/contracts/account.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Signer } from '#src/core/contracts/signer.ts';

/** Something written in a conversation that hasn't reached all recipients and the account's own devices. */
export interface DmOutboxEntry {
  /** The id of the rumor whose status the user sees. */
  readonly id: EventId;
  readonly viewer: Pubkey;
  readonly method: LoginMethod;
  readonly peers: readonly Pubkey[];
  /** Sent one after another. An edit consists of a new message and the deletion of the old one. */
  readonly rumors: readonly Rumor[];
  /** The message that this one replaces, if that one had been sent. */
  readonly replaces?: EventId;
  readonly firstContact: boolean;
  /** `arrived`: the other participants have the message, and only the copy for the account's own devices is missing. */
  readonly state: 'sending' | 'failed' | 'arrived';
  /**
   * By rumor and reader. Each seal is signed once, but every retry makes a new wrap, because readers only request wraps
   * dated within the last days.
   */
  readonly seals: Readonly<Record<string, NostrEvent>>;
  /** Keys of `seals` that have been delivered. */
  readonly taken: readonly string[];
  readonly writtenMs: number;
}

/** What is needed to send an account's messages. */
export interface DmDelivery {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly signer: Signer;
  readonly self: Pubkey;
  readonly method: LoginMethod;
  readonly ownRelays: readonly RelayUrl[];
  /**
   * The relays on which a user wants to receive messages; empty without such a list, and `undefined` while it isn't
   * certain whether they have one. Rejects when no relay answers. Unless `isWriting` is false, it also queries the relays
   * that the user names, which then learn that this account is online.
   */
  readonly inboxRelaysOf: (pubkey: Pubkey, isWriting?: boolean) => Promise<readonly RelayUrl[] | undefined>;
}
