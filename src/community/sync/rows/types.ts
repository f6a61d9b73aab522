// The state of an encrypted channel, folded from everything that was sent in it.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ChannelRules } from '#src/community/protocol/rules/channel-rules.ts';
import type { EditionAuthority, PlainRumor } from '#src/community/protocol/types.ts';
import type { JoinTimes } from './spam/join-times.ts';
import type { SpamPolicy } from './spam/spam-policy.ts';
import type { PollVote, RsvpEntry } from '#src/chat/timeline/fold/types.ts';
import type { Zap } from '#src/wallet/zaps/types.ts';

export interface ChatRow extends PlainRumor {
  /** When the displayed text was written, if the message was edited. */
  readonly editedMs?: number;
}

export interface ChatReactionGroup {
  /** The ids of the reactions, by author. */
  readonly reactors: ReadonlyMap<Pubkey, string>;
  /** The first image given for a custom emoji. */
  readonly url?: string;
  readonly urls?: ReadonlyMap<Pubkey, string>;
}

export interface ChatDeletion {
  /** The grant on which the deletion of another member's message is based. */
  readonly citation?: EditionAuthority;
  readonly ms: number;
}

/** The permissions in the community. If one is absent, members can only affect their own messages. */
export interface ChatRowRules {
  readonly banned: ReadonlySet<Pubkey>;
  readonly canDelete?: (deleter: Pubkey, author: Pubkey, deletion: ChatDeletion, channelId?: ChannelId) => boolean;
  /** If absent, everyone may. */
  readonly canSetTimer?: (member: Pubkey) => boolean;
  readonly isStaff?: (member: Pubkey) => boolean;
  /** Whether writing in the channel is restricted and the author isn't allowed to. */
  readonly holdsPost?: (author: Pubkey, channelId: ChannelId) => boolean;
}

/** The rules of the channel itself, and what spam detection has to know about its members. */
export interface ChatRowOptions extends ChannelRules {
  readonly self?: Pubkey;
  /** Messages from the same time that aren't shown, but are needed to judge the others. */
  readonly nearby?: readonly ChatRow[];
  /** Replies to these messages that aren't shown. If a known member has replied to a message, it isn't collapsed. */
  readonly answers?: readonly ChatRow[] | undefined;
  /** When members joined, in milliseconds. Absent while that is unknown. */
  readonly joinTimes?: JoinTimes;
  /** Replaces the rules' `isStaff`. */
  readonly staff?: (member: Pubkey) => boolean;
  readonly policy?: SpamPolicy;
  /** Collapses nothing, so spam needn't be detected. */
  readonly showsSpam?: boolean;
  /** When the channel was paused, in unix seconds. */
  readonly pauseSince?: number;
}

export interface ChatRowSet {
  /** Messages, thread replies and polls, oldest first. A reply never comes before the message that it quotes. */
  readonly messages: readonly ChatRow[];
  /** The send time of the next message that is dated in the future. */
  readonly nextRevealMs?: number;
  /** Messages that are collapsed: spam, and those in `paused` and `ruled`. */
  readonly quarantined: ReadonlySet<string>;
  readonly paused: ReadonlySet<string>;
  readonly ruled: ReadonlySet<string>;
  /** Those in `ruled` that were written under old keys by unknown authors. */
  readonly doubtful: ReadonlySet<string>;
  /** Messages that aren't shown yet, because their authors are being looked up in the member lists. */
  readonly awaited: ReadonlySet<string>;
  /** People whose messages never count as spam. */
  readonly trusted: ReadonlySet<string>;
  /** By message and emoji. */
  readonly reactions: ReadonlyMap<string, ReadonlyMap<string, ChatReactionGroup>>;
  readonly zaps: ReadonlyMap<string, readonly Zap[]>;
  readonly pollVotes: ReadonlyMap<string, readonly PollVote[]>;
  readonly calendarEvents: readonly ChatRow[];
  readonly rsvps: ReadonlyMap<string, readonly RsvpEntry[]>;
  readonly timerNotices: readonly ChatRow[];
  /** Messages that were deleted. */
  readonly removed: readonly ChatRow[];
}
