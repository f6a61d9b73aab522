import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { useNotificationLevels } from '#src/accounts/lists/use-notification-levels.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { tavrineChannelLevelKey, tavrineChannelReadKey, tavrineThreadReadKey } from '#src/core/names/room-keys.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useCommunityFeed } from '#src/community/view/feed/use-community-feed.ts';
import { isPublicChannel } from '../shared-place.ts';
import { channelMessageKeyOf, messageChannelId, messageTopics } from '../topics/topic-moves.ts';
import { useTopicMoves } from '../topics/use-topic-moves.ts';
import { useTopicSubscriptions } from '../topics/use-topic-subscriptions.ts';
import type { MessagePoint, PulseMetric } from './figures/hour-values.ts';
import { historyStart, hourOf, type PulsePeriod } from './figures/periods.ts';
import { buildPulseSeries } from './figures/pulse-series.ts';
import { usePulseHistory } from './figures/use-pulse-history.ts';
import { buildPulseFeed } from './talk/pulse-feed.ts';
import { useChannelNews } from './talk/use-channel-news.ts';
import { useDialogActivity } from './talk/use-dialog-activity.ts';
import { usePulseMessages } from './talk/use-pulse-messages.ts';

interface PulseView {
  readonly metric: PulseMetric;
  readonly period: PulsePeriod;
  readonly isCompared: boolean;
  /** Unix seconds. */
  readonly now: number;
}

export type Pulse = ReturnType<typeof usePulse>;

/** Everything that the statistics page shows: figures and conversations. */
export function usePulse({ isCompared, metric, now, period }: PulseView) {
  const { channels, community, communityId, control, me, members } = useCommunityPage();
  const { readState } = useReadState();
  const { getLevel } = useNotificationLevels();
  const { isSubscribed } = useTopicSubscriptions();
  const { moves } = useTopicMoves(community, channels);

  const open = channels.filter((channel) => isPublicChannel(channel, control?.roster));
  const [rooms, written] = [open.filter(isRoom), open.filter((channel) => !isRoom(channel))];
  const writtenIds = new Set<string>(written.map(({ idHex }) => idHex));
  const start = historyStart(period, now, isCompared);
  const isComing = useChannelNews(written);
  const stored = usePulseMessages(written, start);
  const page = useCommunityFeed(community, channels);
  const history = usePulseHistory(
    community,
    members,
    rooms.map(({ idHex }) => idHex),
    start,
    now,
  );

  const pool = onceEach([...stored.messages, ...page.messages]).filter((message) =>
    writtenIds.has(messageChannelId(message)!),
  );
  const points = pool.filter(({ created_at }) => created_at <= now).map(toPoint);
  const isComplete = !stored.isLoading && !stored.isLimited && points.length > 0;
  const earliest = points.reduce((first, { at }) => Math.min(first, at), now);
  const messageCoverage = isComplete ? { start: Math.max(start, hourOf(earliest)), end: now } : undefined;
  const series = buildPulseSeries({
    metric,
    period,
    now,
    isCompared,
    hours: history.hours,
    messages: points,
    messageCoverage,
    liveMembers: control && members.length > 0 ? members.length : undefined,
  });

  const { previousRange } = series;

  const isMuted = (channelId: ChannelId) => getLevel(tavrineChannelLevelKey(communityId, channelId)) === 'nothing';
  const topicsOf = (message: TimelineMessage) => messageTopics(message, moves);
  const readAt = (message: TimelineMessage) => {
    const root = commentRootEventId(message);
    return Math.max(
      readState[tavrineChannelReadKey(messageChannelId(message)!)] ?? 0,
      (root && readState[tavrineThreadReadKey(root)]) || 0,
    );
  };
  const talk = useDialogActivity(pool, (id) => writtenIds.has(id) && !isMuted(id));
  const feed = buildPulseFeed({
    messages: talk.messages,
    now,
    window: Math.max(1, now - series.range.start),
    self: me,
    channelIds: new Set(
      channels.flatMap((channel) => (isRoom(channel) || isMuted(channel.idHex) ? [] : channel.idHex)),
    ),
    isFollowed: isSubscribed,
    topicsOf,
    readAt,
  });
  return {
    dialogs: talk.dialogs,
    /** The previous period, if all of its messages are known. */
    earlier:
      messageCoverage && previousRange && messageCoverage.start <= previousRange.start ? previousRange : undefined,
    feed,
    history,
    /** Whether no messages are available yet. */
    isReading: pool.length === 0 && (isComing || page.isLoading || stored.isLoading),
    isMuted,
    messages: talk.messages,
    page,
    pool,
    reactions: stored.reactions,
    isLimited: stored.isLimited,
    readAt,
    series,
    topicsOf,
  };
}

const isRoom = ({ view }: { readonly view?: string }): boolean => view === 'voice';

/** Without duplicates. The last copy of a message is kept. */
const onceEach = (messages: readonly TimelineMessage[]): TimelineMessage[] => [
  ...new Map(messages.map((message) => [channelMessageKeyOf(message), message])).values(),
];

const toPoint = ({ created_at, pubkey }: TimelineMessage): MessagePoint => ({
  author: pubkey as Pubkey,
  at: created_at,
});
