// What a conversation hands to the screens that show it. A member that is absent is not offered: its control isn't
// drawn, and an absent boolean reads as false.
import type { OnchainClaim } from '#src/wallet/zaps/onchain-proofs.ts';
import type { ZapTally } from '#src/wallet/zaps/types.ts';
import type { ContentEvent } from '#src/chat/render/text/types.ts';

/** A row of a conversation. The same object from one draw to the next while nothing about it changed. */
export interface TimelineMessage extends ContentEvent {
  readonly created_at: number;
  readonly sig?: string;
  /** The row's identity while an unsent message changes its id. */
  readonly renderKey?: string;
}

export interface TimelineTransport {
  /** Oldest first. Thread replies are not among them where the conversation has threads. */
  readonly messages: readonly TimelineMessage[];
  /** The first page is still on its way. */
  readonly isLoading: boolean;
  /** The person may send, reply and react here. */
  readonly canWrite: boolean;
  /** The person may act on messages of others. */
  readonly canModerate: boolean;
  readonly canMentionEveryone?: boolean;
  /** The roles that the person may mention. */
  readonly mentionRoles?: readonly MentionRole[];
  /** Whether the message mentions everyone and its author has the right to. */
  readonly mentionsEveryone?: (message: TimelineMessage) => boolean;
  /** The messages are unsigned rumors. */
  readonly isRumor?: boolean;
  /** The first messages after a change of the conversation's key. */
  readonly rotationDividerIds?: ReadonlySet<string>;
  /** Messages that may be folded behind a notice. Absent when there are none, like the two sets of reasons below. */
  readonly quarantinedIds?: ReadonlySet<string>;
  /** The quarantined ones that were posted while the community was paused. */
  readonly pausedIds?: ReadonlySet<string>;
  /** The quarantined ones whose authors were not allowed to post. */
  readonly ruledIds?: ReadonlySet<string>;
  /** Those of the ruled ones that were written under old keys by people whom nobody knows. */
  readonly doubtfulIds?: ReadonlySet<string>;

  /** Like `loadNewer` it resolves to how many messages were added; a failed page has added none. */
  readonly loadOlder?: () => Promise<number>;
  /** It can need the person's approval, so a page that didn't come is asked for again only when somebody scrolls. */
  readonly olderMayPrompt?: boolean;
  readonly hasMore?: boolean;
  readonly isLoadingOlder?: boolean;
  /** The list is a span of history that ends before the newest message. */
  readonly hasNewer?: boolean;
  readonly loadNewer?: () => Promise<number>;
  readonly isLoadingNewer?: boolean;
  /** Unix seconds. Messages from before then are still on their way, though older ones are here. */
  readonly gapEndSecs?: number | undefined;
  /** Leaves the span, so that the list ends with the newest messages again. */
  readonly returnToPresent?: () => void;
  /** Hears whether the reader follows the newest messages, and so needs none far above them. */
  readonly noteFollowing?: (isFollowing: boolean) => void;

  /** Nothing for a message that has arrived, and for those of others. */
  readonly sendStatusFor?: (id: string) => 'pending' | 'failed' | undefined;
  readonly retry?: (message: TimelineMessage) => void;
  readonly discard?: (id: string) => void;
  readonly deleteMessage?: (message: TimelineMessage) => void;
  /** Rejects with a text for the person when the message can't be edited. */
  readonly editMessage?: (message: TimelineMessage, text: string) => Promise<void>;
  readonly replyCountFor?: (id: string) => number;

  // These four return the same object for an id until its tally changes.
  readonly reactionsFor?: (id: string) => MessageReactions | undefined;
  readonly zapsFor?: (id: string) => MessageZaps | undefined;
  /** Zaps on chain that count once somebody has looked at their transactions. */
  readonly onchainClaims?: readonly OnchainClaim[];
  readonly pollFor?: (id: string) => MessagePoll | undefined;
  readonly calendarFor?: (id: string) => MessageCalendar | undefined;

  /** Tells the conversation of a Lightning payment that was made, where it keeps its zaps to itself. */
  readonly sendZap?: (message: ZappedMessage, payment: LightningPayment) => Promise<void>;
  readonly sendOnchainZap?: (message: ZappedMessage, payment: OnchainPayment) => Promise<void>;
  readonly sendPoll?: (poll: NewPoll) => Promise<void>;

  /** Oldest first. */
  readonly threadRepliesFor?: (rootId: string) => readonly TimelineMessage[];
  readonly threadLoading?: (rootId: string) => boolean;
  readonly sendThreadReply?: (root: TimelineMessage, content: string, tags: string[][]) => Promise<void>;
  readonly openThread?: (message: TimelineMessage, autoFocus?: boolean) => void;

  /** Nothing when the person may send now, else the reason why not, in their language. */
  readonly canSend?: () => string | undefined;
  readonly isPinned?: (id: string) => boolean;
  readonly togglePin?: (message: TimelineMessage) => Promise<void>;
}

export interface MentionRole {
  readonly id: string;
  readonly name: string;
}

/** One pill under a message. */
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
  /** Set: withdraw this own reaction instead of adding one. */
  readonly mineEventId?: string;
}

export interface MessageReactions {
  /** The most frequent first. */
  readonly tallies: readonly ReactionTally[];
  readonly react: (choice: ReactionIntent) => void;
}

/** Kept with the payment until the conversation knows of it. */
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
  /** 0 for a poll without an end. */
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
  /** Rejects when the vote could not be handed over. */
  readonly vote: (optionIds: readonly string[]) => Promise<void>;
}

export type RsvpStatus = 'accepted' | 'declined' | 'tentative';

export interface RsvpEntry {
  readonly pubkey: string;
  readonly status: RsvpStatus;
  readonly ms: number;
}

/** Who comes, by public key. */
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

/** What a person fills in for a calendar event (NIP-52). */
export interface CalendarEventInput {
  readonly identifier: string;
  /** 31922 for whole days, 31923 for a time of day. */
  readonly kind: 31922 | 31923;
  readonly title: string;
  /** YYYY-MM-DD for whole days, else unix seconds as text. `end` has the same form. */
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

/** A calendar event as it was read. */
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

/** The calendar of a channel or group. */
export interface ChannelCalendar {
  /** The newest edition of each event, by start. */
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

/** The cited part of a message that is replied to, with its place in the rendered text. */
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
  /** False when the message is not in the list, or its row is left out. */
  readonly scrollToMessage: (id: string, focus?: boolean) => boolean;
  /** Jumps to the newest message and stays there. */
  readonly pinToBottom: () => void;
  /** While pinned, keeps the distance from the bottom when something below the list changes its height. */
  readonly maintainBottom: () => void;
}
