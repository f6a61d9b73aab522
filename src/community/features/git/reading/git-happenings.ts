import { useEffect, useEffectEvent } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelGitRepositories, type GitAttachment } from '#src/community/protocol/rules/channel-git.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { isForumView, useForumAsChat } from '#src/community/view/forum-channels.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { HappeningsByChannel } from '#src/community/view/read-marks/use-tavrine-unread.ts';
import { buildGitActivityFeed, gitActivityEvent } from '../model/git-activities.ts';
import { useGitEvents } from './use-git-events.ts';

const MAX_TICKETS = 4_000;

export interface GitHappeningsProps {
  /** Receives the repository activity of each channel. */
  readonly onChange: (happenings: HappeningsByChannel) => void;
}

/** Reports repository activity, so that it can mark channels as unread. */
export function GitHappenings({ onChange }: GitHappeningsProps): null {
  const { channels } = useCommunityPage();
  // Forums show only posts.
  const forumAsChat = useForumAsChat();
  const attached = attachmentsByChannel(channels.filter((channel) => !isForumView(channel, forumAsChat)));
  const { events } = useGitEvents(
    [...attached.values()].flatMap((attachments) => attachments.map(({ address }) => address)),
    { maxTickets: MAX_TICKETS },
  );
  const happenings = happeningsOf(events, attached);
  const notify = useEffectEvent(onChange);
  const hasNone = happenings.size === 0;
  useEffect(() => {
    if (!hasNone) notify(happenings);
    return () => notify(new Map());
  }, [happenings, hasNone]);
  return null;
}

type AttachmentsByChannel = ReadonlyMap<ChannelId, readonly GitAttachment[]>;

const attachmentsByChannel = (channels: readonly CommunityChannel[]): AttachmentsByChannel =>
  new Map(
    channels.flatMap((channel) => {
      const attachments = channelGitRepositories(channel);
      return attachments.length > 0 ? [[channel.idHex, attachments] as const] : [];
    }),
  );

const happeningsOf = (events: readonly Rumor[], attached: AttachmentsByChannel): HappeningsByChannel =>
  new Map(
    Array.from(attached, ([id, attachments]) => [
      id,
      buildGitActivityFeed(events, attachments).map((activity) => ({
        author: gitActivityEvent(activity).pubkey,
        createdAt: activity.createdAt,
      })),
    ]),
  );
