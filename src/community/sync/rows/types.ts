// The state of an encrypted channel, folded from everything that was sent in it.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ChannelRules } from '#src/community/protocol/rules/channel-rules.ts';
import type { EditionAuthority, PlainRumor } from '#src/community/protocol/types.ts';
import type { SpamPolicy } from './spam/spam-policy.ts';
import type { PollVote, RsvpEntry } from '#src/chat/timeline/fold/types.ts';
import type { Zap } from '#src/wallet/zaps/types.ts';

export interface ChatRow extends PlainRumor {
  /** When the shown text was written, if not at first. */
  readonly editedMs?: number;
}

export interface ChatReactionGroup {
  /** Their reactions' ids by person. */
  readonly reactors: ReadonlyMap<Pubkey, string>;
  /** The first image given for a custom emoji. */
  readonly url?: string;
  readonly urls?: ReadonlyMap<Pubkey, string>;
}

export interface ChatDeletion {
  /** The grant that the deletion rests on, when it is not the author's own. */
  readonly citation?: EditionAuthority;
  readonly ms: number;
}

/** Who may do what in the community. An absent rule allows nothing but one's own. */
export interface ChatRowRules {
  readonly banned: ReadonlySet<Pubkey>;
  readonly canDelete?: (deleter: Pubkey, author: Pubkey, deletion: ChatDeletion, channelId?: ChannelId) => boolean;
  /** Absent: everyone may. */
  readonly canSetTimer?: (member: Pubkey) => boolean;
  readonly isStaff?: (member: Pubkey) => boolean;
}

/** The channel's own rules, and what the screening for spam knows of its people. */
export interface ChatRowOptions extends ChannelRules {
  readonly self?: Pubkey;
  /** Messages of the same time, by which these are judged and which are not shown. */
  readonly nearby?: readonly ChatRow[];
  /** Messages that answer these and are not shown: what somebody known has answered is not folded away. */
  readonly answers?: readonly ChatRow[] | undefined;
  /** When the members joined, in milliseconds; absent while that is not known. */
  readonly joinTimes?: ReadonlyMap<Pubkey, number>;
  /** Instead of the rules' `isStaff`. */
  readonly staff?: (member: Pubkey) => boolean;
  readonly policy?: SpamPolicy;
  /** Nothing is folded away, so nobody looks for what would be. */
  readonly showsSpam?: boolean;
  /** Since when the channel is paused, in unix seconds. */
  readonly pauseSince?: number;
}

export interface ChatRowSet {
  /** Messages, thread replies and polls, oldest first; an answer never stands above the message that it quotes. */
  readonly messages: readonly ChatRow[];
  /** The send time of the next message that is dated ahead. */
  readonly nextRevealMs?: number;
  /** Messages that are folded away: spam, the paused and the ruled ones. */
  readonly quarantined: ReadonlySet<string>;
  readonly paused: ReadonlySet<string>;
  readonly ruled: ReadonlySet<string>;
  /** Those of the ruled ones that were written under old keys by people whom nobody knows. */
  readonly doubtful: ReadonlySet<string>;
  /** People whose messages are never taken for spam. */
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
