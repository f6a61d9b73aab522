// Types of old-style private messages (NIP-04). Relays can see who writes to whom, and when.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { DmSendStatus } from '../types.ts';

/** A row in the list of conversations. */
export interface Nip04ConversationSummary {
  readonly peer: Pubkey;
  /** The newest message, still encrypted. */
  readonly latest: Rumor;
  /** Whether the account has written in the conversation. */
  readonly mine: boolean;
}

export interface Nip04Conversations {
  /** Newest first. */
  readonly conversations: readonly Nip04ConversationSummary[];
  /** The newest message's text by user, if it has been decrypted. */
  readonly previews: ReadonlyMap<string, string>;
  /** All messages from which the list was computed. */
  readonly events: readonly Rumor[];
  readonly isLoading: boolean;
  /** Resolves to the number of messages added; 0 when loading failed. */
  readonly loadMore: () => Promise<number>;
  readonly hasMore: boolean;
  readonly isLoadingMore: boolean;
}

export interface Nip04Row {
  readonly id: string;
  /** Identifies the row while the message's id changes, which happens each time it is signed. */
  readonly renderKey?: string;
  readonly pubkey: Pubkey;
  readonly created_at: number;
  /** Empty while it is still encrypted. */
  readonly content: string;
  readonly isEncrypted?: boolean;
  readonly status?: DmSendStatus;
}

export interface Nip04Thread {
  /** Oldest first. */
  readonly messages: readonly Nip04Row[];
  readonly isLoading: boolean;
  /** Whether no message is known yet and the relays are being queried. */
  readonly syncing: boolean;
  /**
   * Resolves when the message is in the conversation. It is stored on the device until it is delivered. `latestSecs`:
   * when the last message on screen arrived.
   */
  readonly send: (text: string, latestSecs?: number) => Promise<void>;
  /** Sends a failed message again, including those of earlier visits. */
  readonly retry: (id: string) => void;
  /** Discards an unsent message. */
  readonly discard: (id: string) => void;
  /** Resolves to the number of rows added; 0 when loading failed. */
  readonly loadOlder: () => Promise<number>;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
  readonly decryptVisible: (id: string) => void;
  readonly decryptOne: (id: string) => void;
  readonly decryptAll: () => void;
  readonly decryptDeclined: boolean;
  readonly hasEncrypted: boolean;
}
