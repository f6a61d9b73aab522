// The interface between a conversation and the screens that show it. If an optional member is missing, its control
// isn't rendered; a missing boolean means false.
import type { OnchainClaim } from '#src/wallet/zaps/onchain-proofs.ts';
import type { ZapTally } from '#src/wallet/zaps/types.ts';
import type { ContentEvent } from '#src/chat/render/text/types.ts';

/** A row of a conversation. It must stay the same object until something about it changes. */
export interface TimelineMessage extends ContentEvent {
  readonly created_at: number;
  readonly sig?: string;
  /** Keeps the row's React key stable while an unsent message changes its id. */
  readonly renderKey?: string;
}

export interface TimelineTransport {
  /** Oldest first. Excludes thread replies if the conversation has threads. */
  readonly messages: readonly TimelineMessage[];
  /** The first page is still loading. */
  readonly isLoading: boolean;
  /** The user may send, reply and react here. */
  readonly canWrite: boolean;
  /** The user may not react, even if `canWrite` is set. */
  readonly noReactions?: boolean;
  /** The user may act on other people's messages. */
  readonly canModerate: boolean;
  readonly canMentionEveryone?: boolean;
  /** The roles that the user may mention. */
  readonly mentionRoles?: readonly MentionRole[];
  /** Whether the message mentions everyone and its author is allowed to. */
  readonly mentionsEveryone?: (message: TimelineMessage) => boolean;
  /** The messages are unsigned rumors. */
  readonly isRumor?: boolean;
  /** Ids of the first messages after each change of the conversation's key. */
  readonly rotationDividerIds?: ReadonlySet<string>;
  /**
   * Messages that may be folded behind a notice. Undefined if there are none, as are the three sets of reasons below.
   */
  readonly quarantinedIds?: ReadonlySet<string>;
  /** Quarantined messages that were posted while the community was paused. */
  readonly pausedIds?: ReadonlySet<string>;
  /** Quarantined messages whose authors weren't allowed to post. */
  readonly ruledIds?: ReadonlySet<string>;
  /** The subset of `ruledIds` that unknown people wrote under old keys. */
  readonly doubtfulIds?: ReadonlySet<string>;

  /** Like `loadNewer`, resolves to the number of added messages; 0 if loading failed. */
  readonly loadOlder?: () => Promise<number>;
  /** Loading may ask for the user's approval, so a failed page is only requested again when the user scrolls. */
  readonly olderMayPrompt?: boolean;
  readonly hasMore?: boolean;
  readonly isLoadingOlder?: boolean;
  /** The list shows a span of history that ends before the newest message. */
  readonly hasNewer?: boolean;
  readonly loadNewer?: () => Promise<number>;
  readonly isLoadingNewer?: boolean;
  /** Unix seconds. Messages from before this time are still loading, although older ones are here. */
  readonly gapEndSecs?: number | undefined;
  /** Leaves the span of history: the list ends with the newest messages again. */
  readonly returnToPresent?: () => void;
  /** Reports whether the reader follows the newest messages. Rows far above them can then be released. */
  readonly noteFollowing?: (isFollowing: boolean) => void;

  /** `undefined` for delivered messages and for those of others. */
  readonly sendStatusFor?: (id: string) => 'pending' | 'failed' | undefined;
  readonly retry?: (message: TimelineMessage) => void;
  readonly discard?: (id: string) => void;
  readonly deleteMessage?: (message: TimelineMessage) => void;
  /** If the message can't be edited, rejects with a text for the user. */
  readonly editMessage?: (message: TimelineMessage, text: string) => Promise<void>;
  readonly replyCountFor?: (id: string) => number;

  // The next four return the same object for an id until its tally changes.
  readonly reactionsFor?: (id: string) => MessageReactions | undefined;
  readonly zapsFor?: (id: string) => MessageZaps | undefined;
  /** On-chain zaps that count only after their transactions have been checked. */
  readonly onchainClaims?: readonly OnchainClaim[];
  readonly pollFor?: (id: string) => MessagePoll | undefined;
  readonly calendarFor?: (id: string) => MessageCalendar | undefined;

  /** Reports a completed Lightning payment to conversations that keep their zaps private. */
  readonly sendZap?: (message: ZappedMessage, payment: LightningPayment) => Promise<void>;
  readonly sendOnchainZap?: (message: ZappedMessage, payment: OnchainPayment) => Promise<void>;
  /** Whether others see the user's comment on a zap of this message. By default they do. */
  readonly mayCommentZap?: (id: string) => boolean;
  readonly sendPoll?: (poll: NewPoll) => Promise<void>;

  /** Oldest first. */
  readonly threadRepliesFor?: (rootId: string) => readonly TimelineMessage[];
  readonly threadLoading?: (rootId: string) => boolean;
  readonly sendThreadReply?: (root: TimelineMessage, content: string, tags: string[][]) => Promise<void>;
  /** Why the user can't reply in threads, although they may write. */
  readonly threadRefusal?: string | undefined;
  readonly openThread?: (message: TimelineMessage, autoFocus?: boolean) => void;

  /** `undefined` if the user may send now, otherwise the reason why not, as a translated text. */
  readonly canSend?: () => string | undefined;
  readonly isPinned?: (id: string) => boolean;
  readonly togglePin?: (message: TimelineMessage) => Promise<void>;
}

export interface MentionRole {
  readonly id: string;
  readonly name: string;
}

/** One reaction pill under a message. */
export interface ReactionTally {
  /** An emoji, or the shortcode of a custom one between colons. */
  readonly key: string;
  readonly url?: string;
  /** The image that each reactor used, in the order of `pubkeys`. */
  readonly urls?: readonly (string | undefined)[];
  readonly count: number;
  readonly pubkeys: readonly string[];
  readonly mine: boolean;
  readonly mineEventId?: string;
}

export interface ReactionIntent {
  readonly content: string;
  readonly emojiUrl?: string;
  /** If set, withdraws this own reaction instead of adding one. */
  readonly mineEventId?: string;
}

export interface MessageReactions {
  /** Most frequent first. */
  readonly tallies: readonly ReactionTally[];
  readonly react: (choice: ReactionIntent) => void;
}

/** Stored with the payment until the conversation has received it. */
export type ZappedMessage = Pick<TimelineMessage, 'id' | 'kind' | 'pubkey' | 'tags'>;

export interface MessageZaps {
  readonly tally: ZapTally;
}

export interface LightningPayment {
  readonly amountMsats: number;
  readonly bolt11: string;
  readonly preimage?: string;
  readonly comment: string;
}

export interface OnchainPayment {
  readonly txid: string;
  readonly amountSats: number;
  readonly comment: string;
}

export interface PollOption {
  readonly id: string;
  readonly label: string;
}

export type PollType = 'singlechoice' | 'multiplechoice';

export interface NewPoll {
  readonly question: string;
  readonly options: readonly PollOption[];
  readonly pollType: PollType;
  /** 0 for a poll that never ends. */
  readonly durationDays: number;
}

export interface PollVote {
  readonly pubkey: string;
  readonly optionIds: readonly string[];
  readonly ms: number;
}

export interface PollTally {
  /** Voters by option id. */
  readonly counts: ReadonlyMap<string, number>;
  readonly totalVoters: number;
  readonly myVote?: ReadonlySet<string>;
}

export interface MessagePoll {
  readonly tally: PollTally;
  /** Rejects if the vote couldn't be queued for sending. */
  readonly vote: (optionIds: readonly string[]) => Promise<void>;
}

export type RsvpStatus = 'accepted' | 'declined' | 'tentative';

export interface RsvpEntry {
  readonly pubkey: string;
  readonly status: RsvpStatus;
  readonly ms: number;
}

/** The answers to a calendar event, as public keys. */
export interface RsvpTally {
  readonly accepted: readonly string[];
  readonly declined: readonly string[];
  readonly tentative: readonly string[];
  readonly mine?: RsvpStatus;
}

export interface CalendarParticipant {
  readonly pubkey: string;
  readonly relay?: string;
  readonly role?: string;
}

/** The fields of a calendar event that a user edits (NIP-52). */
export interface CalendarEventInput {
  readonly identifier: string;
  /** 31922 for all-day events, 31923 for timed ones. */
  readonly kind: 31922 | 31923;
  readonly title: string;
  /** YYYY-MM-DD for all-day events, otherwise Unix seconds as text. `end` has the same format. */
  readonly start: string;
  readonly end?: string;
  readonly startTzid?: string;
  readonly summary?: string;
  readonly image?: string;
  readonly location?: string;
  readonly hashtags?: readonly string[];
  readonly references?: readonly string[];
  readonly participants?: readonly CalendarParticipant[];
  readonly description?: string;
}

export interface CalendarEntry extends CalendarEventInput {
  readonly description: string;
  readonly hashtags: readonly string[];
  readonly references: readonly string[];
  readonly participants: readonly CalendarParticipant[];
  readonly groupId?: string;
  readonly event: TimelineMessage;
}

export interface MessageCalendar {
  readonly event: CalendarEntry;
  readonly tally: RsvpTally;
  readonly canRsvp: boolean;
  readonly isSettingRsvp: boolean;
  readonly setRsvp: (status: RsvpStatus) => void;
}

export interface ChannelCalendar {
  /** The newest edition of each event, ordered by start. */
  readonly events: readonly CalendarEntry[];
  readonly canModerate: boolean;
  readonly canRsvp: boolean;
  readonly isSaving: boolean;
  readonly isSettingRsvp: boolean;
  readonly save: (input: CalendarEventInput, previous?: CalendarEntry) => Promise<void>;
  readonly remove: (entry: CalendarEntry) => Promise<void>;
  readonly rsvpsFor: (entry: CalendarEntry) => RsvpTally;
  readonly setRsvp: (entry: CalendarEntry, status: RsvpStatus) => void;
}

/** The quoted part of the message that is replied to, with its position in the rendered text. */
export interface ReplyQuote {
  readonly text: string;
  readonly start?: number;
  readonly end?: number;
}

export interface ReplyTarget extends ContentEvent {
  readonly created_at: number;
  readonly replyQuote?: ReplyQuote;
}

export interface TimelineHandle {
  /** False if the message isn't in the list or its row is hidden. */
  readonly scrollToMessage: (id: string, focus?: boolean) => boolean;
  /** Jumps to the newest message and keeps following. */
  readonly pinToBottom: () => void;
  /**
   * While the list follows the newest message, keeps its distance from the bottom when something below the list changes
   * its height.
   */
  readonly maintainBottom: () => void;
}
