// What private messages (NIP-17) are made of, for all that reads, shows and sends them. Times are in unix seconds.
import type { LoginMethod } from '#src/core/contracts/account.ts';
import type { EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Signer } from '#src/core/contracts/signer.ts';

declare const brand: unique symbol;

/**
 * Who takes part in a conversation beside the account: public keys in ascending order, joined by commas. A note to self
 * has the account's own key. `conversation-key.ts` makes and reads it.
 */
export type DmConversationKey = string & { readonly [brand]: 'DmConversationKey' };

/** A message, reaction, deletion or change of a conversation, opened. */
export interface Dm17RumorRow {
  readonly rumorId: EventId;
  readonly author: Pubkey;
  readonly kind: number;
  readonly content: string;
  readonly tags: string[][];
  /** As its author says. Order by `arrivalTimeOf` instead. */
  readonly createdAt: number;
  /** The conversation's participants, as in its key. */
  readonly peers: readonly Pubkey[];
  /** The wrap that it came in; absent for what this device has written or stored. */
  readonly wrapId?: EventId;
  /** When it came, if that is not when it was written: another clock may be wrong. */
  readonly arrivedAt?: number;
}

/** One line of the list of conversations. */
export interface Dm17ConversationRow {
  readonly key: DmConversationKey;
  readonly peers: readonly Pubkey[];
  /** The newest message, by arrival. */
  readonly latest: Dm17RumorRow;
  /** The account has written here. */
  readonly mine: boolean;
  readonly mineAt?: number;
}

/** All that receiving and sending takes. There is one while an account is signed in whose signer offers NIP-44. */
export interface Dm17Context {
  readonly nostr: RelayPool;
  readonly signer: Signer;
  readonly self: Pubkey;
  readonly method: LoginMethod;
  /** For an account whose key lies on this device: many messages are then opened in workers. */
  readonly openSecretKey?: () => Promise<Uint8Array>;
  /** Where the account's messages arrive. Empty when the account has switched private messages off. */
  readonly relays: readonly RelayUrl[];
}

/** Nothing for a message that has reached the others. */
export type DmSendStatus = 'pending' | 'failed' | undefined;

/** What a mini-app says of its state beside the state itself. */
export interface AppUpdateInfo {
  readonly info?: string;
  readonly document?: string;
  readonly summary?: string;
}

export interface DmFocus {
  readonly isLoading: boolean;
  readonly message: Dm17RumorRow | undefined;
}

/** One conversation, with all that can be done in it. */
export interface Dm17Conversation {
  /** Kinds 14 and 15, oldest first, with those that are still on their way. */
  readonly messages: readonly Dm17RumorRow[];
  readonly reactionsByTarget: ReadonlyMap<string, readonly Dm17RumorRow[]>;
  /** When somebody changed how long messages stay, oldest first. */
  readonly timerChanges: readonly Dm17RumorRow[];
  /** The message that the address names, as it is now. It may stand in another conversation. */
  readonly focus: DmFocus;
  /** How long new messages stay, in seconds; 0 for good. */
  readonly timer: number;
  /** The same, also before it has been read. */
  readonly resolveTimer: () => Promise<number>;
  readonly setTimer: (seconds: number) => Promise<void>;

  /** Nothing has been read yet. */
  readonly isLoading: boolean;
  readonly canSend: boolean;

  // These resolve when the message stands in the conversation, and is kept on the device until it has arrived. Those that
  // write a text reject with a text for the person when nothing can be sent.
  readonly send: (text: string, extraTags?: string[][]) => Promise<void>;
  /** `lastUpdateSecs`: the date of the last update that the app has seen. This one comes after it. */
  readonly sendWebxdc: (
    instanceTopic: string,
    content: string,
    info: AppUpdateInfo & { readonly lastUpdateSecs: number | undefined },
  ) => Promise<void>;
  readonly editMessage: (id: string, text: string) => Promise<void>;
  /** `emojiUrl`: the image of a custom emoji, whose shortcode stands between colons. */
  readonly react: (targetId: string, targetKind: number, content: string, emojiUrl?: string) => Promise<void>;
  readonly removeReaction: (reactionId: string) => Promise<void>;
  readonly deleteMessage: (id: string, kind: number) => Promise<void>;

  readonly sendStatusFor: (id: string) => DmSendStatus;
  /** Sends a failed message again, also one of an earlier visit. */
  readonly retry: (id: string) => void;
  /** Takes back what was not sent. */
  readonly discard: (id: string) => void;

  /** Resolves to how many rows were added; a failed page has added none. */
  readonly loadOlder: () => Promise<number>;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
  /** This device itself has older messages than these. */
  readonly isCut: boolean;
}

export interface Dm17Conversations {
  /** The newest first, without what muted people have written. */
  readonly conversations: readonly Dm17ConversationRow[];
  readonly isLoading: boolean;
}

export interface Dm17ListHistory {
  /** Resolves to the conversations that have appeared. */
  readonly loadOlder: () => Promise<readonly DmConversationKey[]>;
  readonly hasMore: boolean;
  readonly isLoading: boolean;
}
