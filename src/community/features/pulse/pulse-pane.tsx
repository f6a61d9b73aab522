import { Activity, BookOpen, Flame, Heart, History, Mic, MessagesSquare, Reply, Users, WifiOff } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { every, nowSeconds } from '#src/core/clock.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useOnline } from '#src/shell/routes/online.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { FeedFrame } from '#src/community/view/feed/feed-frame.tsx';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { type ActiveDialog, discussionsInWindow, freshReplyOf, revivedMessage } from '../dialogs/discussions.ts';
import { useDialogLinks } from '../dialogs/use-dialog-links.ts';
import { useCommunityDefinitions } from '../definitions/use-definitions.ts';
import { channelMessageKeyOf, messageChannelId } from '../topics/topic-moves.ts';
import { useTopics } from '../topics/use-topics.ts';
import { PeriodPicker } from './charts/period-picker.tsx';
import { DialogEntry, ListDialog, type ListEntry, type PulseList } from './lists.tsx';
import { NowStrip } from './now-strip.tsx';
import { PULSE_MESSAGES } from './pulse-messages.ts';
import { AudioRow, ConversationRow, DefinitionRow, ListSection } from './rows.tsx';
import { Statistics } from './statistics.tsx';
import { Subjects } from './subjects.tsx';
import { dedupeFeedSections, pickOpeningMessage, type PulseConversation } from './talk/pulse-feed.ts';
import { type Pulse, usePulse } from './use-pulse.ts';
import { usePulseChoice } from './use-pulse-choice.ts';

const CLOCK_MS = 30_000;
const LIVE_SECS = 1_800;
const FIRST_DIALOGS = 4;

/** Shows how active the community is, and what the user has missed. */
export function PulsePane() {
  const { formatMessage } = useAppIntl();
  const page = useCommunityPage();
  const { control, me } = page;
  const choice = usePulseChoice();
  const now = usePresentSeconds();
  const isOnline = useOnline();
  const pulse = usePulse({ ...choice, now });
  const { openAt } = useDialogLinks();
  const [list, setList] = useState<PulseList>();
  // The statistics of this page are only computed afterwards.
  useEffect(markBootSettled, []);

  const { dialogs, feed, history, isMuted, isReading, topicsOf } = pulse;
  const { start } = pulse.series.range;
  const openMessage = (message: TimelineMessage) => {
    const topic = topicsOf(message).find((id) => !isMuted(id) && page.channels.some(({ idHex }) => idHex === id));
    const place = topic ?? messageChannelId(message);
    if (place) page.openMessage(place, message);
  };
  const openingAmong = (messages: readonly TimelineMessage[]) =>
    pickOpeningMessage(messages, start, now, me, pulse.readAt);
  const openingOf = ({ latest, messages }: PulseConversation) => openingAmong(messages) ?? latest;

  const { discussions } = discussionsInWindow(feed.latest, dialogs, start, now);
  const mayTalk = control !== undefined && me !== undefined && !control.banned.has(me);
  const live = mayTalk
    ? discussionsInWindow(feed.latest, dialogs, now - LIVE_SECS, now).discussions.flatMap((discussion) => {
        const reply = freshReplyOf(discussion.messages, now, me);
        return reply ? { discussion, reply } : [];
      })
    : [];
  const entryOf = (discussion: (typeof discussions)[number], reply?: TimelineMessage): ListEntry[] => {
    if (discussion.kind === 'dialog') {
      return [{ dialog: discussion.dialog, message: reply ?? openingAmong(discussion.messages) }];
    }
    const conversation = feed.latest.find(({ id }) => id === discussion.id);
    return conversation ? [{ conversation, message: reply ?? openingOf(conversation) }] : [];
  };

  const isQuiet = feed.count === 0 && discussions.length === 0;
  return (
    <FeedFrame>
      <div className="@container grid w-full max-w-5xl grid-cols-1 gap-6 px-4 pt-2 swipes:px-3">
        <div className="grid grid-cols-1 gap-3">
          <h2 className="sr-only">{formatMessage(PULSE_MESSAGES.title)}</h2>
          {(!isOnline || history.isOffline) && (
            <p role="status" className="flex items-center gap-2">
              <WifiOff aria-hidden className="size-4" />
              {formatMessage(PULSE_MESSAGES.offline)}
              <Button size="small" onClick={history.retry}>
                {formatMessage(PULSE_MESSAGES.retry)}
              </Button>
            </p>
          )}
          <div className="flex flex-wrap items-start gap-3">
            <NowStrip
              liveDialogs={live.length}
              onOpenDialogs={() =>
                setList({
                  title: formatMessage(PULSE_MESSAGES.nowDialogs, { count: live.length }),
                  entries: live.flatMap(({ discussion, reply }) => entryOf(discussion, reply)),
                })
              }
            />
            <div className="ms-auto">
              <PeriodPicker period={choice.period} onPeriodChange={choice.setPeriod} />
            </div>
          </div>
        </div>
        <Statistics choice={choice} pulse={pulse} onOpenList={setList} />
        <Tiles
          pulse={pulse}
          now={now}
          discussions={discussions.length}
          onOpenDiscussions={() =>
            setList({
              title: formatMessage(PULSE_MESSAGES.discussions),
              entries: discussions.flatMap((each) => entryOf(each)),
            })
          }
          onOpenPeople={() =>
            setList({
              title: formatMessage(PULSE_MESSAGES.people),
              entries: feed.people.map((person) => ({ person })),
            })
          }
        />
        <ActiveDialogs
          dialogs={dialogs}
          since={start}
          now={now}
          onOpen={({ activity, dialog }) => openAt(dialog.id, openingAmong(activity.visibleMessages))}
        />
        {isReading && (
          <div className="grid gap-3">
            {['a', 'b', 'c', 'd'].map((key) => (
              <Skeleton key={key} className="h-14 rounded-sm" />
            ))}
          </div>
        )}
        {!isReading && isQuiet && (
          <EmptyState
            icon={<Activity />}
            action={
              <Button onClick={() => page.openChannel(MAIN_CHANNEL_ID)}>{formatMessage(PULSE_MESSAGES.chat)}</Button>
            }
          >
            {formatMessage(PULSE_MESSAGES.quiet)}
          </EmptyState>
        )}
        {!isReading && !isQuiet && (
          <div className="grid min-w-0 gap-6 @min-[46rem]:grid-cols-2">
            <Conversations pulse={pulse} onOpen={openMessage} openingOf={openingOf} />
            <Subjects pulse={pulse} now={now} onOpenList={setList} />
            <ListSection title={formatMessage(PULSE_MESSAGES.audio)} icon={<Mic />} items={feed.audio}>
              {(item) => (
                <li key={item.message.id} className="min-w-0">
                  <AudioRow item={item} onOpen={() => openMessage(item.message)} />
                </li>
              )}
            </ListSection>
            <NewDefinitions since={start} now={now} />
          </div>
        )}
        {pulse.page.hasMore && (
          <Button busy={pulse.page.isLoadingOlder} onClick={pulse.page.loadOlder} className="justify-self-center">
            {formatMessage(PULSE_MESSAGES.older)}
          </Button>
        )}
      </div>
      <ListDialog
        list={list}
        onClose={() => setList(undefined)}
        onOpenMessage={openMessage}
        onOpenDialog={({ id }, message) => openAt(id, message)}
      />
    </FeedFrame>
  );
}

function usePresentSeconds(): number {
  const [now, setNow] = useState(nowSeconds);
  useEffect(() => every(CLOCK_MS, () => setNow(nowSeconds())), []);
  return now;
}

interface TilesProps {
  readonly pulse: Pulse;
  readonly now: number;
  readonly discussions: number;
  readonly onOpenDiscussions: () => void;
  readonly onOpenPeople: () => void;
}

/** Four figures about the selected period. */
function Tiles({ discussions, now, onOpenDiscussions, onOpenPeople, pulse }: TilesProps) {
  const { formatMessage, formatNumber } = useAppIntl();
  const openDialog = useOpenPageDialog();
  const { added, count } = useCommunityDefinitions();
  const { feed, pool, reactions: reactionsOf, series } = pulse;
  const { start } = series.range;
  const written = pool.filter(({ created_at }) => created_at >= start && created_at <= now);
  const reactions = written.reduce((sum, { id }) => sum + (reactionsOf.get(id) ?? 0), 0);
  const fresh = added(start * 1000, now * 1000 + 999)?.length ?? 0;
  return (
    <div className="grid grid-cols-2 gap-2 @min-[28rem]:grid-cols-4">
      <Tile
        icon={<MessagesSquare />}
        label={formatMessage(PULSE_MESSAGES.dialogs)}
        value={formatNumber(discussions)}
        onOpen={discussions > 0 ? onOpenDiscussions : undefined}
      />
      <Tile
        icon={<Users />}
        label={formatMessage(PULSE_MESSAGES.authors)}
        value={formatNumber(new Set(written.map(({ pubkey }) => pubkey)).size)}
        onOpen={feed.people.length > 0 ? onOpenPeople : undefined}
      />
      <Tile icon={<Heart />} label={formatMessage(PULSE_MESSAGES.reactions)} value={formatNumber(reactions)} />
      <Tile
        icon={<BookOpen />}
        label={formatMessage(PULSE_MESSAGES.definitions)}
        value={count === undefined ? '—' : formatNumber(count)}
        extra={fresh > 0 ? `+${formatNumber(fresh)}` : undefined}
        onOpen={() => openDialog({ kind: 'definitions' })}
      />
    </div>
  );
}

interface TileProps {
  readonly icon: ReactNode;
  readonly label: string;
  readonly value: string;
  readonly extra?: string | undefined;
  readonly onOpen?: (() => void) | undefined;
}

function Tile({ extra, icon, label, onOpen, value }: TileProps) {
  const content = (
    <>
      <span className="flex items-center gap-1.5 text-sm text-muted-foreground [&>.lucide]:size-4">
        {icon}
        <span className="truncate">{label}</span>
      </span>
      <span className="num text-xl font-semibold">
        {value}
        {extra && <span className="ms-1.5 text-sm font-normal text-muted-foreground">{extra}</span>}
      </span>
    </>
  );
  const classes = 'cut grid min-w-0 grid-cols-1 gap-0.5 bg-wash p-3 text-start';
  if (!onOpen) return <div className={classes}>{content}</div>;
  return (
    <button type="button" onClick={onOpen} className={`${classes} hover:bg-wash-2`}>
      {content}
    </button>
  );
}

interface ActiveDialogsProps {
  readonly dialogs: readonly ActiveDialog[];
  readonly since: number;
  readonly now: number;
  readonly onOpen: (dialog: ActiveDialog) => void;
}

/** The dialogs with messages from the selected period. */
function ActiveDialogs({ dialogs, now, onOpen, since }: ActiveDialogsProps) {
  const { formatMessage } = useAppIntl();
  const active = dialogs
    .filter(({ activity }) => activity.latest >= since && activity.visibleMessages.length > 0)
    .toSorted((a, b) => b.activity.latest - a.activity.latest || (a.dialog.id < b.dialog.id ? -1 : 1));
  const isRevived = ({ activity }: ActiveDialog) => revivedMessage(activity.visibleMessages, since, now) !== undefined;
  const sections = [
    { text: PULSE_MESSAGES.newReplies, icon: <Reply />, items: active.filter(isRevived) },
    { text: PULSE_MESSAGES.hot, icon: <Flame />, items: active.filter((each) => !isRevived(each)) },
  ];
  return sections.map(({ icon, items, text }) => (
    <ListSection
      key={text.id}
      title={formatMessage(text)}
      icon={icon}
      items={items}
      first={FIRST_DIALOGS}
      className="gap-3 @min-[46rem]:grid-cols-2"
    >
      {(active) => (
        <li key={active.dialog.id} className="min-w-0">
          <DialogEntry dialog={active.dialog} onOpen={() => onOpen(active)} />
        </li>
      )}
    </ListSection>
  ));
}

interface ConversationsProps {
  readonly pulse: Pulse;
  readonly onOpen: (message: TimelineMessage) => void;
  readonly openingOf: (conversation: PulseConversation) => TimelineMessage;
}

/** Leaves out conversations that belong to a dialog, since `ActiveDialogs` shows those. */
function Conversations({ onOpen, openingOf, pulse }: ConversationsProps) {
  const { formatMessage } = useAppIntl();
  const { topics } = useTopics();
  const { dialogs, feed } = pulse;
  const inDialogs = new Set(dialogs.flatMap(({ activity }) => activity.visibleMessages.map(channelMessageKeyOf)));
  const isFree = ({ messages }: PulseConversation) =>
    !messages.some((message) => inDialogs.has(channelMessageKeyOf(message)));
  const { hot, missed, revived } = dedupeFeedSections({
    missed: feed.missed.filter(isFree),
    revived: feed.revived.filter(isFree),
    hot: feed.hot.filter(isFree),
  });
  const shown = new Set([...missed, ...revived, ...hot]);
  const latest = feed.hot.length > 0 ? [] : feed.latest.filter((each) => isFree(each) && !shown.has(each));
  const sections = [
    { text: PULSE_MESSAGES.missed, icon: <History />, items: missed, openAt: openingOf },
    {
      text: PULSE_MESSAGES.newReplies,
      icon: <Reply />,
      items: revived,
      openAt: (each: PulseConversation) => each.continuation ?? each.latest,
    },
    { text: PULSE_MESSAGES.hot, icon: <Flame />, items: hot, openAt: (each: PulseConversation) => each.root },
    {
      text: PULSE_MESSAGES.latest,
      icon: <MessagesSquare />,
      items: latest,
      openAt: (each: PulseConversation) => each.root,
    },
  ];
  return sections.map(({ icon, items, openAt, text }) => (
    <ListSection key={text.id} title={formatMessage(text)} icon={icon} items={items}>
      {(conversation) => (
        <li key={conversation.id} className="min-w-0">
          <ConversationRow
            conversation={conversation}
            topics={topics}
            isMissed={items === missed}
            onOpen={() => onOpen(openAt(conversation))}
          />
        </li>
      )}
    </ListSection>
  ));
}

function NewDefinitions({ now, since }: { readonly since: number; readonly now: number }) {
  const { formatMessage } = useAppIntl();
  const openDialog = useOpenPageDialog();
  const fresh = useCommunityDefinitions().added(since * 1000, now * 1000 + 999) ?? [];
  const open = () => openDialog({ kind: 'definitions' });
  return (
    <ListSection title={formatMessage(PULSE_MESSAGES.newTerms)} icon={<BookOpen />} items={fresh} onViewAll={open}>
      {({ definition }) => (
        <li key={`${definition.author}:${definition.id}`} className="min-w-0">
          <DefinitionRow definition={definition} onOpen={open} />
        </li>
      )}
    </ListSection>
  );
}
