// Types of private messages (NIP-17). Times are in unix seconds.
import type { LoginMethod } from '#src/core/contracts/account.ts';
import type { EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Signer } from '#src/core/contracts/signer.ts';

declare const brand: unique symbol;

/**
 * The participants of a conversation besides the account: public keys in ascending order, joined by commas. A note to
 * self has the account's own key. `conversation-key.ts` creates and parses it.
 */
export type DmConversationKey = string & { readonly [brand]: 'DmConversationKey' };

/** A decrypted event of a conversation: a message, reaction, deletion or change. */
export interface Dm17RumorRow {
  readonly rumorId: EventId;
  readonly author: Pubkey;
  readonly kind: number;
  readonly content: string;
  readonly tags: string[][];
  /** The author's date. Sort by `arrivalTimeOf` instead. */
  readonly createdAt: number;
  /** The conversation's participants, as in its key. */
  readonly peers: readonly Pubkey[];
  /** The wrap in which it arrived; undefined for rows that this device has written or stored. */
  readonly wrapId?: EventId;
  /** When the message arrived, if that differs from its date because of a wrong clock or a late delivery. */
  readonly arrivedAt?: number;
}

/** A row in the list of conversations. */
export interface Dm17ConversationRow {
  readonly key: DmConversationKey;
  readonly peers: readonly Pubkey[];
  /** The newest message, by arrival. */
  readonly latest: Dm17RumorRow;
  /** Whether the account has written in the conversation. */
  readonly mine: boolean;
  readonly mineAt?: number;
}

/** What is needed to send and receive. Exists while an account with a NIP-44 signer is signed in. */
export interface Dm17Context {
  readonly nostr: RelayPool;
  readonly signer: Signer;
  readonly self: Pubkey;
  readonly method: LoginMethod;
  /** Only if this device has the account's key. Many messages are then decrypted in workers. */
  readonly openSecretKey?: () => Promise<Uint8Array>;
  /** The relays on which the account receives messages. Empty when the user has disabled private messages. */
  readonly relays: readonly RelayUrl[];
}

/** Undefined for a message that has reached the other participants. */
export type DmSendStatus = 'pending' | 'failed' | undefined;

/** What a mini-app reports with an update besides its state. */
export interface AppUpdateInfo {
  readonly info?: string;
  readonly document?: string;
  readonly summary?: string;
}

export interface DmFocus {
  readonly isLoading: boolean;
  readonly message: Dm17RumorRow | undefined;
}

export interface Dm17Conversation {
  /** Kinds 14 and 15, oldest first, including those that are still being sent. */
  readonly messages: readonly Dm17RumorRow[];
  readonly reactionsByTarget: ReadonlyMap<string, readonly Dm17RumorRow[]>;
  /** Changes to the lifetime of messages, oldest first. */
  readonly timerChanges: readonly Dm17RumorRow[];
  /** The current version of the message in the page's address. It may belong to another conversation. */
  readonly focus: DmFocus;
  /** The lifetime of new messages in seconds; 0 if they don't expire. */
  readonly timer: number;
  /** Like `timer`, but waits until it has been loaded. */
  readonly resolveTimer: () => Promise<number>;
  readonly setTimer: (seconds: number) => Promise<void>;

  /** Whether nothing has been loaded yet. */
  readonly isLoading: boolean;
  readonly canSend: boolean;

  // The following functions resolve when the result is in the conversation; it is stored on the device until delivered.
  // Those that write a text reject with a message for the user when nothing can be sent.
  readonly send: (text: string, extraTags?: string[][]) => Promise<void>;
  /** `lastUpdateSecs`: the date of the last update that the app has seen. The new one is dated after it. */
  readonly sendWebxdc: (
    instanceTopic: string,
    content: string,
    info: AppUpdateInfo & { readonly lastUpdateSecs: number | undefined },
  ) => Promise<void>;
  readonly editMessage: (id: string, text: string) => Promise<void>;
  /** `emojiUrl`: the image of a custom emoji, in which case `content` is its shortcode between colons. */
  readonly react: (targetId: string, targetKind: number, content: string, emojiUrl?: string) => Promise<void>;
  readonly removeReaction: (reactionId: string) => Promise<void>;
  readonly deleteMessage: (id: string, kind: number) => Promise<void>;

  readonly sendStatusFor: (id: string) => DmSendStatus;
  /** Sends a failed message again, including those of earlier visits. */
  readonly retry: (id: string) => void;
  /** Discards an unsent message. */
  readonly discard: (id: string) => void;

  /** Resolves to the number of rows added; 0 when loading failed. */
  readonly loadOlder: () => Promise<number>;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
  /** Whether the device itself has older messages that aren't loaded. */
  readonly isCut: boolean;
}

export interface Dm17Conversations {
  /** Newest first, without messages by muted users. */
  readonly conversations: readonly Dm17ConversationRow[];
  readonly isLoading: boolean;
}

export interface Dm17ListHistory {
  /** Resolves to the conversations that were added. */
  readonly loadOlder: () => Promise<readonly DmConversationKey[]>;
  readonly hasMore: boolean;
  readonly isLoading: boolean;
}
