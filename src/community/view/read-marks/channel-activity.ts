// Determines what is new in a channel and whether it mentions the user. Ignores messages that the channel itself would
// hide.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { deletedMessageIds } from '#src/community/sync/rows/deleted-message-ids.ts';
import { FUTURE_SKEW_MS, isScheduledAhead } from '#src/community/sync/rows/scheduled-ahead.ts';
import { isSuspicious, screenChatSpam } from '#src/community/sync/rows/spam/detect-chat-flood.ts';
import type { SpamPolicy } from '#src/community/sync/rows/spam/spam-policy.ts';
import type { DrawnEntry } from '#src/chat/timeline/entries/types.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { mentionsEveryone } from '#src/community/protocol/rules/everyone-mentions.ts';
import { type ChannelRules, isMessageSuppressed } from '#src/community/protocol/rules/channel-rules.ts';
import { hasForumTitle } from '#src/community/protocol/rules/has-forum-title.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import type { CommunityMessageRules } from '../community-message-rules.ts';
import type { JoinTimes } from '#src/community/sync/rows/spam/join-times.ts';

/** An event in a channel that isn't a message. */
export type Happening = Pick<DrawnEntry, 'author' | 'createdAt'>;

export type ActivityInput = Readonly<{
  /** The latest rumors. */
  rumors: readonly PlainRumor[];
  /** Mentions of the user, which may be older. */
  mentions?: readonly PlainRumor[];
  happenings: readonly Happening[];
  /** Whether the channel is a forum, where only titled posts count. */
  isForum: boolean;
  rules: CommunityMessageRules;
  channelRules: ChannelRules;
  viewer: Pubkey | undefined;
  muted: ReadonlySet<string>;
  joinedAtMs: number | undefined;
  policy: SpamPolicy;
  /** The members' join times, if known. */
  joinTimes: JoinTimes | undefined;
  nowMs: number;
}>;

export interface ChannelActivity {
  /** Time of the latest message, in unix seconds; 0 if there is none. */
  readonly latest: number;
  /** Time of the latest message that mentions the user. */
  readonly latestMention: number;
  /** When the next message with a future date becomes due. */
  readonly nextDueMs?: number;
  readonly spam: ReadonlySet<string>;
}

const NONE: ReadonlySet<string> = new Set();

export function channelActivity(input: ActivityInput): ChannelActivity {
  const { channelRules, happenings, isForum, joinTimes, muted, nowMs, policy, rules, viewer } = input;
  const rumors = withMentions(input.rumors, input.mentions);
  const question = { self: viewer, policy, joinTimes, staff: rules.isStaff };
  const spam = isSuspicious(rumors, viewer, policy) ? screenChatSpam(rumors, question) : NONE;
  const deleted = deletedMessageIds(rumors, rules.canDelete);
  const isIgnored = (author: string) => author === viewer || muted.has(author);
  const counts = (rumor: PlainRumor) =>
    rumor.kind === CHAT_MESSAGE_KIND &&
    (!isForum || hasForumTitle(rumor)) &&
    !isIgnored(rumor.author) &&
    !rules.banned.has(rumor.author) &&
    !isMessageSuppressed(channelRules, rumor) &&
    !deleted.has(rumor.rumorId) &&
    !spam.has(rumor.rumorId);
  const counted = rumors.filter(counts);
  const due = counted.filter(({ ms }) => ms <= nowMs + FUTURE_SKEW_MS);
  const mentions = due.filter(
    (rumor) => isAfterJoin(rumor.ms, input.joinedAtMs) && mentionsMember(rumor, viewer, rules),
  );
  const others = happenings.filter(({ author }) => !isIgnored(author));
  const waiting = counted.filter(({ ms }) => isScheduledAhead(ms, nowMs)).map(({ ms }) => ms);
  return {
    latest: latestOf([...due.map(({ createdAt }) => createdAt), ...others.map(({ createdAt }) => createdAt)]),
    latestMention: latestOf(mentions.map(({ createdAt }) => createdAt)),
    ...(waiting.length > 0 && { nextDueMs: Math.min(...waiting) }),
    spam,
  };
}

function withMentions(latest: readonly PlainRumor[], mentions: readonly PlainRumor[] = []): readonly PlainRumor[] {
  if (mentions.length === 0) return latest;
  return [...new Map([...mentions, ...latest].map((rumor) => [rumor.rumorId, rumor])).values()];
}

/** Messages from the same second as the join count, because some clients only date in seconds. */
export const isAfterJoin = (ms: number, joinedAtMs = 0): boolean => ms >= Math.floor(joinedAtMs / 1000) * 1000;

export const mentionsMember = (
  { author, content, tags }: Pick<PlainRumor, 'author' | 'content' | 'tags'>,
  member: Pubkey | undefined,
  rules: CommunityMessageRules,
): boolean =>
  tags.some(([name, pubkey]) => name === 'p' && pubkey === member) ||
  (mentionsEveryone(content) && rules.canMentionEveryone(author)) ||
  rules.pingsByRole(author, content, tags);

const latestOf = (times: readonly number[]): number => times.reduce((latest, secs) => Math.max(latest, secs), 0);
