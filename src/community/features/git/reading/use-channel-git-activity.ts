import { useState } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { GitAttachment } from '#src/community/protocol/rules/channel-git.ts';
import { buildGitActivityFeed, type GitActivity } from '../model/git-activities.ts';
import { useGitEvents } from './use-git-events.ts';

const PAGE_TICKETS = 2_000;

export interface ChannelGitActivity {
  /** Newest first. */
  readonly activities: readonly GitActivity[];
  /** The events behind the activities, including some from other times. */
  readonly events: readonly Rumor[];
  /** Whether the device may have stored older activity. */
  readonly hasMore: boolean;
  /** Resolves to 1 instead of the real number, which is known only after the older entries are read. */
  readonly loadOlder: () => Promise<number>;
}

/** The activity in a channel's repositories while they were attached to it. */
export function useChannelGitActivity(attachments: readonly GitAttachment[]): ChannelGitActivity {
  const [pages, setPages] = useState(1);
  const { events, isCut } = useGitEvents(
    attachments.map(({ address }) => address),
    { maxTickets: pages * PAGE_TICKETS, withRuns: true },
  );
  return {
    activities: buildGitActivityFeed(events, attachments),
    events,
    hasMore: isCut,
    loadOlder: async () => {
      setPages(pages + 1);
      return 1;
    },
  };
}
