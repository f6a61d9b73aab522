import { useContext, useEffect, useMemo, useState } from 'react';
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { parseEventId, type RelayUrl } from '#src/core/contracts/ids.ts';
import type { GitWorkItem } from '#src/core/nostr/git-tickets.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import type { DrawnEntry } from '#src/chat/timeline/entries/types.ts';
import { channelGitRepositories, type GitAttachment } from '#src/community/protocol/rules/channel-git.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { type ChannelHappenings, useChannelTools } from '#src/community/view/channel/channel-tools.ts';
import { activityRelays } from '../following/git-wire-inputs.ts';
import { gitActivityEvent, type GitActivity } from '../model/git-activities.ts';
import { type TicketView, viewTickets } from '../model/ticket-view.ts';
import { useChannelGitActivity } from '../reading/use-channel-git-activity.ts';
import { useRefreshedTicket } from '../ticket/use-refreshed-ticket.ts';
import { useTicketThread } from '../ticket/use-ticket-thread.tsx';
import { GitTimelineEntry } from './git-timeline-entry.tsx';
import { type ActivityGroup, groupActivities } from './group-activities.ts';
import { useTicketAddress } from './use-ticket-address.ts';

/** A smaller cache would lose entries before they are reused, and every message would render all of them again. */
const MAX_ENTRIES = 20_000;

/** Provides the open channel with the activity in its repositories. */
export function ChannelRepositories({ channel }: { readonly channel: CommunityChannel }): null {
  const attachments = channelGitRepositories(channel);
  const { activities, events, hasMore, loadOlder } = useChannelGitActivity(attachments);
  const { mutedPubkeys } = useContext(MuteListContext);
  const [, setTools] = useChannelTools() ?? [];
  useTicketAddress();

  const relaysOf = (ticket: GitWorkItem) => relaysOfTicket(ticket, attachments);
  // The compiler can't know that the hook below leaves its arguments unchanged, so it wouldn't cache them.
  const views = useMemo(() => viewsOf(events, attachments), [events, attachments]);
  const route = parseRoutePath(useLocation().pathname);
  const openId = route?.kind === 'tavrine' ? parseEventId(route.threadRoot) : undefined;
  const open = openId && views.get(openId);
  useRefreshedTicket(open, open ? relaysOf(open.ticket) : []);

  const ticketThread = useTicketThread(relaysOf);
  const [known] = useState(() => new BoundedMap<string, DrawnEntry>(MAX_ENTRIES));
  const shown = activities.filter((activity) => !mutedPubkeys.has(gitActivityEvent(activity).pubkey));
  const paging = hasMore ? { hasMore, loadOlder } : undefined;
  const happenings = happeningsOf({ known, ticketThread, open, paging, shown, views });
  useEffect(() => {
    setTools?.((tools) => ({ ...tools, happenings }));
    return () => setTools?.((tools) => ({ ...tools, happenings: undefined }));
  }, [setTools, happenings]);
  return null;
}

interface ChannelNews extends Pick<ChannelHappenings, 'paging'> {
  /** Newest first. */
  readonly shown: readonly GitActivity[];
  readonly views: ReadonlyMap<string, TicketView>;
  readonly open: TicketView | undefined;
  readonly ticketThread: ReturnType<typeof useTicketThread>;
  /** Entries that were rendered before. */
  readonly known: BoundedMap<string, DrawnEntry>;
}

const happeningsOf = ({ known, ticketThread, open, paging, shown, views }: ChannelNews): ChannelHappenings => ({
  paging,
  roots: [...views.values()].map(({ ticket }) => ticket.event),
  overridesOf: (rootId) => (open?.ticket.id === rootId ? ticketThread(open) : undefined),
  entriesAmong(messages, span, hasOlder) {
    // In a channel without any messages, activity needn't wait for older ones to load.
    const isQuiet = !span && messages.length === 0;
    const from = hasOlder && !isQuiet ? (span?.from ?? Infinity) : 0;
    const to = span?.to ?? Infinity;
    const within = shown.filter(({ createdAt }) => createdAt >= from && createdAt <= to);
    const times = messages.map(({ created_at }) => created_at);
    return groupActivities(within, times).map((group) => known.recall(signatureOf(group), () => entryOf(group)));
  },
});

/** Keyed by the id of the ticket. */
function viewsOf(events: readonly Rumor[], attachments: readonly GitAttachment[]): ReadonlyMap<string, TicketView> {
  const views = viewTickets(events, new Set(attachments.map(({ address }) => address.coordinate)));
  return new Map(views.map((view) => [view.ticket.id, view]));
}

const relaysOfTicket = (
  { repositoryAddresses }: GitWorkItem,
  attachments: readonly GitAttachment[],
): readonly RelayUrl[] => {
  const coordinates = new Set(repositoryAddresses.map(({ coordinate }) => coordinate));
  return activityRelays(attachments.filter(({ address }) => coordinates.has(address.coordinate)));
};

/** Identifies what a row shows. Includes job results, which can arrive after their run. */
const signatureOf = (group: ActivityGroup): string =>
  group.map((activity) => [gitActivityEvent(activity).id, ...resultsOf(activity)].join()).join(' ');
const resultsOf = (activity: GitActivity): readonly string[] =>
  activity.type === 'ci-run' ? activity.run.jobs.flatMap(({ result }) => result?.id ?? []) : [];

function entryOf(group: ActivityGroup): DrawnEntry {
  const last = group.at(-1) ?? group[0];
  return {
    id: `git:${gitActivityEvent(group[0]).id}`,
    createdAt: last.createdAt,
    author: gitActivityEvent(last).pubkey,
    draw: () => <GitTimelineEntry group={group} />,
  };
}
