import { MessagesSquare } from 'lucide-react';
import { useContext, useState, type ReactNode } from 'react';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { VELK_FORUM_POST_KIND, VELK_FORUM_REPLY_KIND, VELK_MESSAGE_KIND } from '#src/core/nostr/velk-kinds.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { StableResults } from '#src/core/stable-results.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { Nip29Route } from '#src/shell/routes/route-path.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Conversation } from '#src/chat/conversation/conversation.tsx';
import type { ConversationProps, MessageExtras } from '#src/chat/conversation/types.ts';
import { mergeTimelineEntries } from '#src/chat/timeline/entries/merge-timeline-entries.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { TypingIndicator } from '#src/chat/typing/typing-indicator.tsx';
import { useDmConversationName } from '#src/dm/ui/people/use-conversation-name.ts';
import { useGroup } from '../data/use-group.ts';
import { useRelayKey } from '../data/use-relay-key.ts';
import { velkMessagesKey } from '../messages/message-keys.ts';
import { useGroupSearch } from '../messages/use-group-search.ts';
import { useSendToGroup } from '../messages/use-send-to-group.ts';
import { useVelkMessages } from '../messages/use-velk-messages.ts';
import { useVelkHeartbeat } from '../messages/use-velk-presence.ts';
import { useVelkTyping } from '../messages/use-velk-typing.ts';
import { isVelkChannelArchived, type VelkChannelType } from '../model/velk-channels.ts';
import { ComposerSkeleton } from '../page/composer-skeleton.tsx';
import { GroupFoundMessages } from '../page/found-messages.tsx';
import { useGroupReadMarks } from '../page/use-group-read-marks.ts';
import { useSlashActions } from '../page/use-slash-actions.tsx';
import { AgentBadge } from './agent-badge.tsx';
import { useForumVotes } from './forum/use-forum-votes.ts';
import { VelkForumPost } from './forum/velk-forum-post.tsx';
import { VelkChannelContext } from './rows/channel-context.ts';
import { drawnRowOf } from './rows/drawn-rows.tsx';
import { foldHuddles, isHuddleChange } from './rows/huddles.ts';
import { isVelkMessageKind } from './rows/row-kinds.ts';
import { sentFromThread } from './sent-from-thread.tsx';
import { useNamedThread } from './use-named-thread.ts';
import { useVelkTransport } from './use-velk-transport.ts';
import { WorkspaceEmojis } from './workspace-emojis.tsx';

const MESSAGES = messageDescriptorMap({
  placeholder: { id: 'velkChat.placeholder', defaultMessage: 'Message {channel}' },
  empty: { id: 'velkChat.empty', defaultMessage: 'No messages yet' },
  nothingToRead: { id: 'velkChat.nothingToRead', defaultMessage: 'There is nothing here that you can read.' },
  gone: {
    id: 'tavrinePage.gone.title',
    defaultMessage: "This channel isn't here. It was deleted, or you don't have access to it.",
  },
  joinToSend: { id: 'velkChat.joinToSend', defaultMessage: 'Join this channel to send messages.' },
  archived: { id: 'velkChat.archived', defaultMessage: 'This channel is archived. Nobody can write here any more.' },
  signInToJoin: { id: 'velkChat.signInToJoin', defaultMessage: 'Sign in to join the conversation.' },
});
const SEARCHED_KINDS = [CHAT_MESSAGE_KIND, VELK_MESSAGE_KIND, VELK_FORUM_POST_KIND, VELK_FORUM_REPLY_KIND];
const NOBODY: readonly Pubkey[] = [];
const NO_MESSAGES: readonly TimelineMessage[] = [];
const AGENT_BADGE = <AgentBadge />;

export interface VelkChannelViewProps {
  readonly relayUrl: RelayUrl;
  readonly channelId: string;
  readonly channelType?: VelkChannelType | undefined;
  /** Whether the user is signed in and a member. */
  readonly canWrite: boolean;
  /** Whether that is still unknown. */
  readonly membershipPending?: boolean;
  readonly canModerate: boolean;
  /** The text in the page's search field. */
  readonly searchQuery?: string;
  /** Shown above the messages. A thread is shown next to both. */
  readonly header?: ReactNode;
}

/** The conversation of a workspace channel. */
export function VelkChannelView(props: VelkChannelViewProps) {
  const { canModerate, channelId, channelType = 'stream', relayUrl, searchQuery = '' } = props;
  const { formatMessage } = useAppIntl();
  const me = useContext(CurrentUserContext).user?.pubkey;
  const isForum = channelType === 'forum';
  const isDirect = channelType === 'dm';
  const { data: state, isLoading: isStateLoading } = useGroup(relayUrl, channelId);
  const { group, memberRoles, members = NOBODY } = state ?? {};
  const people = useDmConversationName(isDirect ? members.filter((pubkey) => pubkey !== me) : NOBODY);
  const name = isDirect ? people.name : group?.name;
  const isArchived = group !== undefined && isVelkChannelArchived(group.event);
  const serverPubkey = useRelayKey(relayUrl);
  const room = useVelkMessages(relayUrl, channelId, { forum: isForum, workflow: channelType === 'workflow' });
  const isGone = props.canWrite && !group && !isStateLoading && !room.isLoading && !room.syncFailed;
  const canWrite = props.canWrite && !isArchived && !isGone;
  const obstacle = isArchived ? 'archived' : isGone ? 'gone' : me ? 'joinToSend' : 'signInToJoin';
  const place: Nip29Route = { kind: 'nip29', relayUrl, groupId: channelId };
  const thread = useNamedThread(place, room);
  const search = useGroupSearch(relayUrl, channelId, searchQuery, {
    kinds: SEARCHED_KINDS,
    messagesKey: velkMessagesKey(relayUrl, channelId),
  });
  const transport = useVelkTransport({
    relayUrl,
    channelId,
    isForum,
    room,
    canWrite,
    canModerate,
    thread,
    found: search.results,
  });
  const { messages, threadRepliesFor } = transport;
  const entries = mergeTimelineEntries(
    messages,
    room.timeline.filter(({ kind }) => !isVelkMessageKind(kind)).map(drawnRowOf),
  );
  const newDividerId = useGroupReadMarks(relayUrl, channelId, entries, room.hasMore);
  useVelkHeartbeat(relayUrl);
  const { publishTyping, typers } = useVelkTyping(relayUrl, channelId);
  const commands = useSlashActions({ relayUrl, groupId: channelId, newest: messages.at(-1) });
  const send = useSendToGroup(relayUrl, channelId, room);
  const posts = useForumVotes(relayUrl, channelId, room);
  const isBlocked = useUserBlockedPredicate();
  // Otherwise each message would re-render all rows that use the channel's context.
  const [huddles] = useState(() => new StableResults((_, changes: readonly TimelineMessage[]) => foldHuddles(changes)));

  const messageExtras = (message: TimelineMessage): MessageExtras => ({
    heading: sentFromThread(message),
    nameBadge: memberRoles?.get(message.pubkey as Pubkey) === 'bot' && AGENT_BADGE,
    isFixed: !isVelkMessageKind(message.kind),
  });
  const drawPost: ConversationProps['renderMessage'] = (message, _, propsOf) => {
    if (message.kind !== VELK_FORUM_POST_KIND || isBlocked(message.pubkey)) return undefined;
    const votes = posts.votesFor(message.id);
    return <VelkForumPost {...propsOf()} {...votes} onVote={canWrite ? posts.vote : undefined} />;
  };
  const drawFoundPost = (message: TimelineMessage) =>
    drawPost(message, false, () => ({
      ...messageExtras(message),
      event: message,
      highlight: searchQuery.trim(),
      replies: threadRepliesFor?.(message.id),
      onJumpToReply: () => {},
    }));
  const inThread = thread.rootId ? (threadRepliesFor?.(thread.rootId) ?? NO_MESSAGES) : NO_MESSAGES;
  return (
    <WorkspaceEmojis relayUrl={relayUrl}>
      <VelkChannelContext
        value={{ room: place, serverPubkey, huddles: huddles.get('', room.raw.filter(isHuddleChange)) }}
      >
        <Conversation
          id={`${relayUrl} ${channelId}`}
          room={place}
          transport={transport}
          allMessages={[...messages, ...(thread.root ? [thread.root] : NO_MESSAGES), ...inThread]}
          entries={entries}
          newDividerId={newDividerId}
          syncFailed={room.syncFailed}
          header={props.header}
          typing={<TypingIndicator pubkeys={typers} />}
          // The channel's read position also covers its threads.
          threads={{ rootId: thread.rootId, onRead: () => {} }}
          messageExtras={messageExtras}
          renderMessage={isForum ? drawPost : undefined}
          emptyState={
            <EmptyState icon={<MessagesSquare />}>
              {formatMessage(props.canWrite ? MESSAGES.empty : MESSAGES.nothingToRead)}
            </EmptyState>
          }
          found={
            search.active && (
              <GroupFoundMessages
                relayUrl={relayUrl}
                groupId={channelId}
                search={search}
                transport={transport}
                renderMessage={isForum ? drawFoundPost : undefined}
                query={searchQuery}
                messageExtras={messageExtras}
              />
            )
          }
          insteadOfComposer={
            !canWrite &&
            (props.membershipPending && !isArchived ? (
              <ComposerSkeleton />
            ) : (
              <p className="flex-none border-t border-line px-4 py-3 text-sm text-muted-foreground swipes:px-3">
                {formatMessage(MESSAGES[obstacle])}
              </p>
            ))
          }
          writing={{
            relayUrl,
            groupId: channelId,
            canModerate,
            // Replies are written in threads.
            canAnswer: false,
            mentionPubkeys: members,
            attachments: { isEncrypted: false, lifetimeSecs: 0 },
            placeholder: name ? formatMessage(MESSAGES.placeholder, { channel: name }) : undefined,
            shareAs: isDirect ? undefined : { label: name, iconUrl: group?.picture },
            onSlashAction: commands.onSlashAction,
            onTyping: publishTyping,
            send: (content, tags) => send({ kind: isForum ? VELK_FORUM_POST_KIND : CHAT_MESSAGE_KIND, content, tags }),
          }}
        />
        {commands.dialog}
      </VelkChannelContext>
    </WorkspaceEmojis>
  );
}
