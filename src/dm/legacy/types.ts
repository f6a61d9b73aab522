// What old-style private messages (NIP-04) are made of. Relays see who writes to whom, and when.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { DmSendStatus } from '../types.ts';

/** One line of the list of conversations. */
export interface Nip04ConversationSummary {
  readonly peer: Pubkey;
  /** The newest message, still encrypted. */
  readonly latest: Rumor;
  /** The account has written here. */
  readonly mine: boolean;
}

export interface Nip04Conversations {
  /** The newest first. */
  readonly conversations: readonly Nip04ConversationSummary[];
  /** What the newest message with each person says, as far as it has been decrypted. */
  readonly previews: ReadonlyMap<string, string>;
  /** Every message that the list is made of. */
  readonly events: readonly Rumor[];
  readonly isLoading: boolean;
  /** Resolves to how many messages were added; a failed page has added none. */
  readonly loadMore: () => Promise<number>;
  readonly hasMore: boolean;
  readonly isLoadingMore: boolean;
}

export interface Nip04Row {
  readonly id: string;
  /** The row's identity while its message is signed, perhaps more than once. */
  readonly renderKey?: string;
  readonly pubkey: Pubkey;
  readonly created_at: number;
  /** Empty while it is encrypted. */
  readonly content: string;
  readonly isEncrypted?: boolean;
  readonly status?: DmSendStatus;
}

export interface Nip04Thread {
  /** Oldest first. */
  readonly messages: readonly Nip04Row[];
  readonly isLoading: boolean;
  /** Nothing is known yet, and the relays are being asked. */
  readonly syncing: boolean;
  /**
   * Resolves when the message stands in the conversation, and is kept on the device until it has arrived. `latestSecs`:
   * when the last message came that the person sees.
   */
  readonly send: (text: string, latestSecs?: number) => Promise<void>;
  /** Sends a failed message again, also one of an earlier visit. */
  readonly retry: (id: string) => void;
  /** Takes back what was not sent. */
  readonly discard: (id: string) => void;
  /** Resolves to how many rows were added; a failed page has added none. */
  readonly loadOlder: () => Promise<number>;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
  readonly decryptVisible: (id: string) => void;
  readonly decryptOne: (id: string) => void;
  readonly decryptAll: () => void;
  readonly decryptDeclined: boolean;
  readonly hasEncrypted: boolean;
}
