import { useEffect, useState } from 'react';
import { parseChannelId, type EventId } from '#src/core/contracts/ids.ts';
import { tavrineThreadReadKey } from '#src/core/names/room-keys.ts';
import { channelScope, channelSyncTopic } from '#src/core/names/wire-scopes.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { useReadMarker } from '#src/accounts/read-marks/read-state-context.ts';
import { ComposerPlace } from '#src/chat/conversation/conversation-composer.tsx';
import { Conversation } from '#src/chat/conversation/conversation.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { mergeTimelineEntries } from '#src/chat/timeline/entries/merge-timeline-entries.ts';
import { useScopeSyncing } from '#src/chat/timeline/room/use-sync-activities.ts';
import { TypingIndicator } from '#src/chat/typing/typing-indicator.tsx';
import { forumTitle } from '#src/community/admin/forum/forum-titles.ts';
import { channelHasOnlyUnopenedWraps } from '#src/community/sync/history/channel-sources.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { ChannelViewProps } from '#src/community/view/panes/page-parts.ts';
import { useTavrineTransport } from '#src/community/view/transport/use-tavrine-transport.ts';
import { useSyncTopicState } from '#src/community/view/use-sync-topic.ts';
import { useChannelTypingSender } from '../typing/use-channel-typing-sender.ts';
import { CommunityMediaPolicyProvider } from '#src/community/view/state/community-media-policy.tsx';
import { ChannelToolsContext, type ChannelTools } from '#src/community/view/channel/channel-tools.ts';
import { postingNoticeKind } from './posting-notice-kind.ts';
import { useChannelWriting } from '#src/community/view/channel/use-channel-writing.ts';
import { useReadMarks } from '#src/community/view/read-marks/use-read-marks.ts';

const AboveMessages = lazyPart('page', async () => (await import('./above-messages.tsx')).AboveMessages);
const ChannelBeginning = lazyPart('page', async () => (await import('./channel-beginning.tsx')).ChannelBeginning);
const ChannelTypers = lazyPart('page', async () => (await import('../typing/channel-typers.tsx')).ChannelTypers);
const ChannelUpkeep = lazyPart('page', async () => (await import('./channel-upkeep.tsx')).ChannelUpkeep);
const EmptyChannel = lazyPart('page', async () => (await import('./empty-channel.tsx')).EmptyChannel);
const PendingJoinNotice = lazyPart('page', async () => (await import('./pending-join-notice.tsx')).PendingJoinNotice);
const PauseNotice = lazyPart('page', async () => (await import('./pause-notice.tsx')).PauseNotice);
const FoundMessages = lazyPart('page', async () => (await import('../search/found-messages.tsx')).FoundMessages);
const PostingNotice = lazyPart('page', async () => (await import('./posting-notice.tsx')).PostingNotice);

const ASKED_AFTER_MS = 2_000;

/** The conversation of the current channel, and the open thread. */
export function ChannelView({ header, route }: ChannelViewProps) {
  const page = useCommunityPage();
  const { can, channel, community, communityId } = page;
  const focus = { messageId: route.messageId as EventId, threadRoot: route.threadRoot as EventId };
  const [tools, setTools] = useState<ChannelTools>({});
  const beganElsewhere =
    route.threadRoot !== undefined && tools.happenings?.overridesOf?.(route.threadRoot) !== undefined;
  // Falls back to the id in the address, so that stored messages are shown before the community's entries have been
  // read.
  const channelId = channel?.idHex ?? parseChannelId(route.channelId);
  const { allMessages, calendarSource, openedById, span, timerEntries, trustedAuthors, ...rest } = useTavrineTransport(
    community,
    channel,
    can.write,
    can.manageMessagesHere,
    channelId,
    beganElsewhere ? { messageId: focus.messageId } : focus,
  );
  const withMoved = tools.moved?.transportOf(rest.transport, span, focus) ?? rest.transport;
  const { happenings } = tools;
  const transport = withMoved.hasMore ? withMoved : { ...withMoved, ...happenings?.paging };
  const { messages } = transport;
  const visit = useLocation().key;
  const entries = mergeTimelineEntries(messages, [
    ...timerEntries.filter(
      ({ createdAt }) => span?.to === undefined || (createdAt >= span.from && createdAt <= span.to),
    ),
    ...(happenings?.entriesAmong(messages, span, withMoved.hasMore === true) ?? []),
  ]);
  // Without stored messages there is nothing to render before the relays are queried.
  const isEmptyHere = !transport.isLoading && messages.length === 0;
  useEffect(() => {
    if (isEmptyHere) markBootSettled();
  }, [isEmptyHere]);
  const { status } = useSyncTopicState(channelId && channelSyncTopic(channelId));
  // Only known after the relays have been read.
  const isUnopened = status !== 'pending' && channelId !== undefined && channelHasOnlyUnopenedWraps(channelId);
  const isListed = useScopeSyncing(channelId && channelScope(channelId));
  // Relays are queried shortly after the channel opens. Until then, it isn't known to be empty.
  const isNotAsked = useDelayedFlag(channel !== undefined && status === 'idle', ASKED_AFTER_MS);
  const newDividerId = useReadMarks({
    id: channelId,
    entries,
    doubtfulIds: transport.doubtfulIds,
    hasOlder: transport.hasMore === true,
    hasNewer: transport.hasNewer === true,
    isSyncing: status === 'idle' || status === 'pending' || (transport.gapEndSecs !== undefined && status !== 'error'),
  });

  const notice = postingNoticeKind(page);
  const writing = useChannelWriting(
    channel,
    useChannelTypingSender(community, channel, allMessages),
    tools.fileRefusal,
  );
  const { markRead } = useReadMarker();
  const [answered, setAnswered] = useState<readonly TimelineMessage[]>([]);
  const others = [...answered, ...(tools.moved?.arrived ?? []), ...(happenings?.roots ?? [])];

  return (
    <CommunityMediaPolicyProvider community={community} trusted={trustedAuthors}>
      <ChannelToolsContext value={[tools, setTools, calendarSource]}>
        <Conversation
          id={channelId}
          room={{ kind: 'tavrine', communityId, channelId }}
          transport={{ ...transport, ...tools.pinning, ...tools.limits }}
          allMessages={others.length > 0 ? [...others, ...allMessages] : allMessages}
          entries={entries}
          newDividerId={newDividerId}
          syncing={!channel || isListed || status === 'pending' || (status === 'idle' && !isNotAsked)}
          syncFailed={status === 'error'}
          typing={
            <LaterPart place={<TypingIndicator pubkeys={[]} />}>
              <ChannelTypers messages={allMessages} />
            </LaterPart>
          }
          writing={writing}
          messageExtras={tools.messageExtras}
          aroundMessage={tools.aroundMessages?.(messages, {
            dividerId: newDividerId,
            hasOlder: transport.hasMore === true,
            loadOlder: transport.loadOlder,
          })}
          threads={{
            rootId: route.threadRoot,
            overridesOf: happenings?.overridesOf,
            titleOf: forumTitle,
            onRead: (rootId, newestSecs) => markRead(tavrineThreadReadKey(rootId), newestSecs),
          }}
          header={
            <>
              {header}
              <LaterPart>
                <AboveMessages messages={allMessages} openedById={openedById} />
              </LaterPart>
            </>
          }
          found={
            tools.search?.visit === visit &&
            tools.search.isActive && (
              <SeldomPart place={<div className="flex-1" />}>
                <FoundMessages />
              </SeldomPart>
            )
          }
          beginning={
            <SeldomPart>
              <ChannelBeginning />
            </SeldomPart>
          }
          emptyState={
            <SeldomPart>
              <EmptyChannel isUnopened={isUnopened} />
            </SeldomPart>
          }
          aboveComposer={
            !notice && (
              <>
                {page.pause && (
                  <SeldomPart>
                    <PauseNotice />
                  </SeldomPart>
                )}
                <LaterPart>
                  <PendingJoinNotice />
                </LaterPart>
              </>
            )
          }
          insteadOfComposer={
            notice && (
              <SeldomPart place={<ComposerPlace />}>
                <PostingNotice kind={notice} />
              </SeldomPart>
            )
          }
        />
        <LaterPart>
          <ChannelUpkeep messages={allMessages} onAnswered={setAnswered} />
        </LaterPart>
      </ChannelToolsContext>
    </CommunityMediaPolicyProvider>
  );
}
