// What is new in a channel, and whether it concerns the person. What the channel itself would hide counts for neither.
import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { FUTURE_SKEW_MS, isScheduledAhead } from '#src/community/sync/rows/scheduled-ahead.ts';
import { screenChatSpam } from '#src/community/sync/rows/spam/detect-chat-flood.ts';
import type { SpamPolicy } from '#src/community/sync/rows/spam/spam-policy.ts';
import type { GitActivity } from '#src/chat/timeline/fold/types.ts';
import { CHAT_MESSAGE_KIND, DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { mentionsEveryone } from '#src/community/protocol/rules/everyone-mentions.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import type { CommunityMessageRules } from '../community-message-rules.ts';
import { hasForumTitle } from '../forum-channels.ts';
import type { QuarantinedMessage } from '../quarantine.ts';

export type ActivityInput = Readonly<{
  channelIdHex: ChannelId;
  rumors: readonly PlainRumor[];
  gitActivity: readonly GitActivity[];
  /** Only titled posts count. */
  isForum: boolean;
  rules: CommunityMessageRules;
  viewer: Pubkey | undefined;
  muted: ReadonlySet<string>;
  joinedAtMs: number | undefined;
  policy: SpamPolicy;
  /** Messages that were taken for spam before. */
  quarantine: ReadonlySet<string>;
  nowMs: number;
}>;

export interface ChannelActivity {
  /** The newest message, in unix seconds; 0 when there is none. */
  readonly latest: number;
  /** The newest one that mentions the viewer. */
  readonly latestMention: number;
  /** The date of the next message that is dated ahead. */
  readonly nextDueMs?: number;
  readonly spam: readonly QuarantinedMessage[];
}

export function channelActivity(input: ActivityInput): ChannelActivity {
  const { channelIdHex, gitActivity, isForum, muted, nowMs, policy, quarantine, rules, rumors, viewer } = input;
  const flagged = screenChatSpam(rumors, viewer, undefined, policy);
  const deleted = deletedByAuthor(rumors);
  const isIgnored = (author: string) => author === viewer || muted.has(author);
  const counts = (rumor: PlainRumor) =>
    rumor.kind === CHAT_MESSAGE_KIND &&
    (!isForum || hasForumTitle(rumor)) &&
    !isIgnored(rumor.author) &&
    !rules.banned.has(rumor.author) &&
    !rules.holdsPost(rumor.author, channelIdHex) &&
    ![deleted, flagged, quarantine].some((ids) => ids.has(rumor.rumorId));
  const counted = rumors.filter(counts);
  const due = counted.filter(({ ms }) => ms <= nowMs + FUTURE_SKEW_MS);
  const mentions = due.filter(
    (rumor) => isAfterJoin(rumor.ms, input.joinedAtMs) && mentionsMember(rumor, viewer, rules),
  );
  const work = gitActivity.filter((activity) => !isIgnored(authorOf(activity)));
  const waiting = counted.filter(({ ms }) => isScheduledAhead(ms, nowMs)).map(({ ms }) => ms);
  return {
    latest: latestOf([...due.map(({ createdAt }) => createdAt), ...work.map(({ createdAt }) => createdAt)]),
    latestMention: latestOf(mentions.map(({ createdAt }) => createdAt)),
    ...(waiting.length > 0 && { nextDueMs: Math.min(...waiting) }),
    spam: rumors.flatMap(({ ms, rumorId }) => (flagged.has(rumorId) ? [[rumorId, ms] as const] : [])),
  };
}

/** Those of the second of joining count: some clients date in seconds. */
export const isAfterJoin = (ms: number, joinedAtMs = 0): boolean => ms >= Math.floor(joinedAtMs / 1000) * 1000;

export const mentionsMember = (
  { author, content, tags }: Pick<PlainRumor, 'author' | 'content' | 'tags'>,
  member: Pubkey | undefined,
  rules: CommunityMessageRules,
): boolean =>
  tags.some(([name, pubkey]) => name === 'p' && pubkey === member) ||
  (mentionsEveryone(content) && rules.canMentionEveryone(author)) ||
  rules.pingsByRole(author, content, tags);

function deletedByAuthor(rumors: readonly PlainRumor[]): Set<EventId> {
  const authors = new Map<string, Pubkey>(rumors.map(({ author, rumorId }) => [rumorId, author]));
  const deletions = rumors.filter(({ kind }) => kind === DELETION_KIND);
  return new Set(
    deletions.flatMap(({ author, tags }) =>
      tags.flatMap(([name, id = '']) => (name === 'e' && authors.get(id) === author ? [id as EventId] : [])),
    ),
  );
}

function authorOf(activity: GitActivity): string {
  if (activity.type === 'ticket-opened') return activity.ticket.author;
  if (activity.type === 'comment') return activity.comment.author;
  return activity.type === 'ci-run' ? activity.run.author : activity.status.author;
}

const latestOf = (times: readonly number[]): number => times.reduce((latest, secs) => Math.max(latest, secs), 0);
