import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { parseEventId, type EventId } from '#src/core/contracts/ids.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { tavrineThreadReadKey } from '#src/core/names/room-keys.ts';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { FORUM_SORT_KEY } from '#src/core/names/storage-keys.ts';
import { channelSyncTopic } from '#src/core/names/wire-scopes.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { StableResults } from '#src/core/stable-results.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useFocusWhenBack } from '#src/shell/ui/focus/use-focus-when-back.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { buildRoutePath, type TavrineRoute } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { OpenRoomMark } from '#src/chat/conversation/open-room-mark.tsx';
import { mergeTimelineEntries } from '#src/chat/timeline/entries/merge-timeline-entries.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { tombstoneRoot } from '#src/chat/timeline/list/threads/tombstone.ts';
import { buildForumThreads, type ForumOrder, type ForumPost } from '#src/community/admin/forum/forum-threads.ts';
import { forumTitle, forumTitleTags } from '#src/community/admin/forum/forum-titles.ts';
import { messagePreviewText } from '#src/community/features/dialogs/message-preview-text.ts';
import { ForumFeed } from '#src/community/features/forum/forum-feed.tsx';
import { ForumPostPage } from '#src/community/features/forum/forum-post-page.tsx';
import { NewPostPane } from '#src/community/features/forum/new-post-pane.tsx';
import { postCardId } from '#src/community/features/forum/post-card.tsx';
import { messageChannelId } from '#src/community/features/topics/topic-moves.ts';
import { channelHasOnlyUnopenedWraps } from '#src/community/sync/history/channel-sources.ts';
import { sendFromComposer, useSendChannelMessage } from '#src/community/sync/send/use-send-channel-message.ts';
import { ChannelToolsContext, type ChannelTools } from '#src/community/view/channel/channel-tools.ts';
import { outgoingTags } from '#src/community/view/channel/outgoing-tags.ts';
import { useChannelWriting } from '#src/community/view/channel/use-channel-writing.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { ChannelViewProps } from '#src/community/view/panes/page-parts.ts';
import { useReadMarks } from '#src/community/view/read-marks/use-read-marks.ts';
import { CommunityMediaPolicyProvider } from '#src/community/view/state/community-media-policy.tsx';
import { messagesWithin } from '#src/community/view/transport/channel-list.ts';
import { useTavrineTransport } from '#src/community/view/transport/use-tavrine-transport.ts';
import { useSyncTopicState } from '#src/community/view/use-sync-topic.ts';
import { AboveMessages } from '../channel/above-messages.tsx';
import { ChannelUpkeep } from '../channel/channel-upkeep.tsx';
import { EmptyChannel } from '../channel/empty-channel.tsx';
import { PauseNotice } from '../channel/pause-notice.tsx';
import { PendingJoinNotice } from '../channel/pending-join-notice.tsx';
import { postingNoticeKind } from '../channel/posting-notice-kind.ts';
import { PostingNotice } from '../channel/posting-notice.tsx';
import { FoundMessages } from '../search/found-messages.tsx';
import { useChannelHeading } from '../use-channel-heading.tsx';

const ATTACHMENT = messageDescriptor({ id: 'dialogs.taggedAttachment', defaultMessage: 'Attachment' });
const ASKED_AFTER_MS = 2_000;
const NO_REPLIES: readonly TimelineMessage[] = [];

/** Shows the channel as posts instead of a chat. */
export function ForumChannel(props: ChannelViewProps) {
  const { channel } = useCommunityPage();
  return <Forum key={channel?.idHex} {...props} />;
}

function Forum({ header, route }: ChannelViewProps) {
  const page = useCommunityPage();
  const { can, channel, community, communityId, me } = page;
  const navigate = useNavigate();
  const visit = useLocation().key;
  const { title: channelName } = useChannelHeading();
  const [tools, setTools] = useState<ChannelTools>({});
  const { allMessages, calendarSource, openedById, transport, trustedAuthors } = useForumTransport(route, tools);
  const { markRead, readState } = useReadState();
  const [isWriting, setWriting] = useState(false);
  const [sort, setSort] = useStoredSort();
  const posts = usePosts(transport, sort);
  const send = useSendChannelMessage(community, channel);
  const { status } = useSyncTopicState(channel && channelSyncTopic(channel.idHex));
  // While offline, its relays are never queried.
  const isNotAsked = useDelayedFlag(status === 'idle', ASKED_AFTER_MS);
  const isSyncing = status === 'pending' || (status === 'idle' && !isNotAsked);

  const notice = postingNoticeKind(page);
  const ownWriting = useChannelWriting(channel, () => {}, tools.fileRefusal);
  const writing = can.write && !notice ? ownWriting : undefined;
  const readOnlyNotice = notice && <PostingNotice kind={notice} />;

  const room: TavrineRoute = { kind: 'tavrine', communityId, channelId: channel?.idHex };
  const openPost = (threadRoot: string, replace = false) =>
    void navigate(buildRoutePath({ ...room, threadRoot }), { replace });
  const noteRead = (postId: string, secs: number) => markRead(tavrineThreadReadKey(postId), secs);
  const known = tools.moved ? [...allMessages, ...tools.moved.arrived] : allMessages;
  const { messageId, threadRoot: postId } = route;
  const post = postId ? (known.find(({ id }) => id === postId) ?? tombstoneRoot(postId)) : undefined;
  usePostOfMessage(postId ? undefined : known.find(({ id }) => id === messageId), (id) => openPost(id, true));
  useFocusOnReturn(postId);
  const newPostButton = useFocusWhenBack(isWriting);
  const isCovered = post !== undefined || isWriting;
  const { isLoading } = transport;
  useEffect(() => {
    if (!isLoading) markBootSettled();
  }, [isLoading]);
  const isFound = tools.search?.visit === visit && tools.search.isActive;

  return (
    <CommunityMediaPolicyProvider community={community} trusted={trustedAuthors}>
      <ChannelToolsContext value={[tools, setTools, calendarSource]}>
        <div className="flex min-h-0 min-w-0 flex-1 flex-col">
          {header}
          <AboveMessages messages={allMessages} openedById={openedById} />
          <div className="relative flex min-h-0 flex-1 flex-col">
            {/* Stays mounted, to keep the scroll position. */}
            <div inert={isCovered || isFound} className={cn('flex min-h-0 flex-1 flex-col', isCovered && 'invisible')}>
              <ForumFeed
                posts={posts}
                sort={sort}
                onSortChange={setSort}
                isLoading={isLoading}
                isSyncing={isSyncing}
                hasMore={transport.hasMore}
                isLoadingOlder={transport.isLoadingOlder}
                loadOlder={transport.loadOlder}
                sendStatusFor={transport.sendStatusFor}
                retry={transport.retry}
                discard={transport.discard}
                isNew={({ lastActivityAt, lastActivityBy, root }) =>
                  lastActivityBy !== me && lastActivityAt > (readState[tavrineThreadReadKey(root.id)] ?? 0)
                }
                onOpen={({ lastActivityAt, root }) => {
                  noteRead(root.id, lastActivityAt);
                  openPost(root.id);
                }}
                newPostRef={newPostButton}
                onNewPost={writing && (() => setWriting(true))}
                canDelete={({ root }) => transport.canWrite && (transport.canModerate || root.pubkey === me)}
                onDelete={(root) => transport.deleteMessage?.(root)}
                emptyState={
                  !isSyncing && channel && channelHasOnlyUnopenedWraps(channel.idHex) && <EmptyChannel isUnopened />
                }
                banner={
                  <div className="flex-none pt-4 empty:hidden">
                    {readOnlyNotice}
                    {!notice && page.pause && <PauseNotice />}
                    {!notice && <PendingJoinNotice />}
                  </div>
                }
              />
            </div>
            {!isCovered && (
              <>
                <OpenRoomMark room={room} />
                <ReadMarks transport={transport} isSyncing={isSyncing} />
              </>
            )}
            {post && !isWriting && (
              <div inert={isFound} className="absolute inset-0 flex flex-col">
                <ForumPostPage
                  key={post.id}
                  post={post}
                  title={forumTitle(post)}
                  isPinned={transport.isPinned?.(post.id) === true}
                  transport={transport}
                  isLoading={isLoading}
                  writing={transport.threadRefusal ? undefined : writing}
                  readOnlyNotice={readOnlyNotice}
                  permalink={{ ...room, threadRoot: post.id }}
                  messageExtras={tools.messageExtras}
                  onRead={(secs) => noteRead(post.id, secs)}
                  onBack={() => void navigate(buildRoutePath(room))}
                />
              </div>
            )}
            {isWriting && writing && (
              <div inert={isFound} className="absolute inset-0 flex flex-col">
                <NewPostPane
                  channelName={channelName}
                  writing={writing}
                  transport={transport}
                  onSubmit={async (title, content, tags) => {
                    await sendFromComposer(send, {
                      content,
                      extraTags: [...forumTitleTags(title), ...outgoingTags(tags, false)],
                    });
                  }}
                  onClose={() => setWriting(false)}
                />
              </div>
            )}
            {isFound && (
              <div className="absolute inset-0 z-10 flex flex-col bg-background">
                <FoundMessages />
              </div>
            )}
          </div>
        </div>
        <ChannelUpkeep messages={allMessages} hasPosts postTitle={post && forumTitle(post)} />
      </ChannelToolsContext>
    </CommunityMediaPolicyProvider>
  );
}

/** Maximum number of older posts that are loaded because of new comments. */
const MAX_REVIVED = 100;

/** The channel's messages, including older posts with new comments. */
function useForumTransport({ messageId, threadRoot }: TavrineRoute, tools: ChannelTools) {
  const { can, channel, community } = useCommunityPage();
  const [revived, setRevived] = useState<readonly EventId[]>([]);
  const focus = {
    messageId: parseEventId(messageId),
    threadRoot: parseEventId(threadRoot),
    shownElsewhere: revived,
  };
  const { span, ...rest } = useTavrineTransport(
    community,
    channel,
    can.write,
    can.manageMessagesHere,
    channel?.idHex,
    focus,
  );
  const shown = new Set<string>([...rest.transport.messages.map(({ id }) => id), ...revived]);
  const missing = postsToRevive(messagesWithin(rest.allMessages, span), shown).slice(0, MAX_REVIVED - revived.length);
  if (missing.length > 0) setRevived([...revived, ...missing]);
  const { quarantinedIds, threadRepliesFor } = rest.transport;
  const all: TimelineTransport = {
    ...rest.transport,
    messages: rest.allMessages.filter(({ id }) => shown.has(id)),
    // Spam comments don't move a post to the top.
    ...(quarantinedIds && {
      threadRepliesFor: (postId) =>
        (threadRepliesFor?.(postId) ?? NO_REPLIES).filter(({ id }) => !quarantinedIds.has(id)),
    }),
  };
  const transport: TimelineTransport = {
    ...(tools.moved?.transportOf(all, span, focus) ?? all),
    ...tools.pinning,
    ...tools.limits,
  };
  return { ...rest, transport };
}

/** Posts that these messages comment on but that aren't in the list. Those with the newest comments come first. */
const postsToRevive = (messages: readonly TimelineMessage[], shown: ReadonlySet<string>): readonly EventId[] => [
  ...new Set(
    messages.toReversed().flatMap((message) => {
      const id = parseEventId(commentRootEventId(message));
      return id && !shown.has(id) ? id : [];
    }),
  ),
];

function usePosts(transport: TimelineTransport, sort: ForumOrder['sort']): readonly ForumPost[] {
  const titleOf = useTitles();
  const { isPinned, quarantinedIds, threadRepliesFor } = transport;
  const isBanned = useUserBlockedPredicate();
  const messages = useMessagesToShow(transport.messages);
  // Keeps unchanged posts identical, so that their cards aren't rendered again.
  const [known] = useState(() => new StableResults((_, post: ForumPost) => post));
  const posts = messages.filter(({ id, pubkey }) => !quarantinedIds?.has(id) && !isBanned(pubkey));
  const order = { sort, titleOf, ...(isPinned && { isPinned }) };
  return buildForumThreads(posts, (id) => threadRepliesFor?.(id) ?? NO_REPLIES, order).map((post) =>
    known.get(post.root.id, post),
  );
}

/** Messages that staff have moved here from a chat have no title, so their first words are used. */
function useTitles(): (message: TimelineMessage) => string | undefined {
  const { formatMessage } = useAppIntl();
  const { channel } = useCommunityPage();
  return (message) => {
    const title = forumTitle(message);
    if (title || message.kind === COMMENT_KIND || messageChannelId(message) === channel?.idHex) return title;
    return messagePreviewText(message) || formatMessage(ATTACHMENT);
  };
}

function useStoredSort() {
  const [sort, setSort] = useState<ForumOrder['sort']>(() =>
    readLocal(FORUM_SORT_KEY) === 'newest' ? 'newest' : 'active',
  );
  const change = (next: ForumOrder['sort']) => {
    writeLocal(FORUM_SORT_KEY, next);
    setSort(next);
  };
  return [sort, change] as const;
}

/** An address can name a post as if it were a message. Messages moved from a chat have no other page either. */
function usePostOfMessage(message: TimelineMessage | undefined, open: (postId: string) => void): void {
  const id = message && !commentRootEventId(message) ? message.id : undefined;
  const openNamed = useEffectEvent(open);
  useEffect(() => {
    if (id) openNamed(id);
  }, [id]);
}

/** Restores the focus when the user returns from a post to the list. */
function useFocusOnReturn(postId: string | undefined): void {
  const last = useRef(postId);
  useEffect(() => {
    if (!postId && last.current) document.getElementById(postCardId(last.current))?.focus({ preventScroll: true });
    last.current = postId;
  }, [postId]);
}

interface ReadMarksProps {
  readonly transport: TimelineTransport;
  readonly isSyncing: boolean;
}

/** Marks the channel as read while its posts are visible. */
function ReadMarks({ isSyncing, transport }: ReadMarksProps): null {
  const { channel } = useCommunityPage();
  const { hasMore = false, messages } = transport;
  useReadMarks({
    id: channel?.idHex,
    entries: mergeTimelineEntries(messages, []),
    hasOlder: hasMore,
    hasNewer: false,
    isSyncing,
  });
  return null;
}
