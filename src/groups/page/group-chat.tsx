import { Lock, MessageCircleDashed } from 'lucide-react';
import { useEffect, type ReactNode } from 'react';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath, type Nip29Route } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { SignInButton } from '#src/shell/ui/inputs/sign-in-button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { Conversation } from '#src/chat/conversation/conversation.tsx';
import { mergeTimelineEntries } from '#src/chat/timeline/entries/merge-timeline-entries.ts';
import type { ChannelCalendar } from '#src/chat/timeline/fold/types.ts';
import { useGroup } from '../data/use-group.ts';
import type { GroupFocus } from '../messages/use-group-messages.ts';
import { useGroupSearch } from '../messages/use-group-search.ts';
import { ComposerSkeleton } from './composer-skeleton.tsx';
import { GroupFoundMessages } from './found-messages.tsx';
import { useGroupReadMarks } from './use-group-read-marks.ts';
import { useGroupTransport } from './use-group-transport.ts';
import { useSlashActions } from './use-slash-actions.tsx';

const MESSAGES = messageDescriptorMap({
  empty: { id: 'groupChat.empty', defaultMessage: 'No messages yet' },
  membersOnly: { id: 'groupChat.membersOnly', defaultMessage: 'Only members can read this channel.' },
  placeholder: { id: 'groupChat.placeholder', defaultMessage: 'Message {channel}' },
  gone: {
    id: 'tavrinePage.gone.title',
    defaultMessage: "This channel isn't here. It was deleted, or you don't have access to it.",
  },
  waiting: { id: 'groupChat.waiting', defaultMessage: 'Your request to join waits for an admin.' },
  joinToSend: { id: 'groupChat.joinToSend', defaultMessage: 'Join this channel to send messages.' },
  joinPrompt: {
    id: 'groupChat.joinPrompt',
    defaultMessage: '<join>Join</join> <text>to be a part of the chat</text>',
  },
});

const NOBODY: readonly never[] = [];

export interface GroupChatProps {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  /** The message and the thread that the address names. */
  readonly focus: GroupFocus;
  /** Above the messages; a thread stands beside it. */
  readonly header: ReactNode;
  /** The person is signed in and a member. */
  readonly canWrite: boolean;
  /** Nobody knows yet whether that is so. */
  readonly membershipPending?: boolean;
  /** The person has asked to be let in, and may still be waiting. */
  readonly isPerhapsWaiting?: boolean;
  readonly canModerate: boolean;
  readonly calendar?: ChannelCalendar | undefined;
  /** What the page's search has. */
  readonly searchQuery?: string;
}

/** The conversation of a group that a relay keeps. */
export function GroupChat(props: GroupChatProps) {
  const { calendar, canModerate, canWrite, focus, groupId, header, relayUrl, searchQuery = '' } = props;
  const { formatMessage } = useAppIntl();
  const { data: state, isLoading: isStateLoading } = useGroup(relayUrl, groupId);
  const { admins = NOBODY, group, members = NOBODY } = state ?? {};
  const search = useGroupSearch(relayUrl, groupId, searchQuery);
  const { allMessages, currentIdOf, send, syncFailed, transport } = useGroupTransport({
    relayUrl,
    groupId,
    canWrite,
    canModerate,
    calendar,
    focus,
    found: search.results,
  });
  const { hasMore = false, messages } = transport;
  const room: Nip29Route = { kind: 'nip29', relayUrl, groupId };
  useCurrentAddress(room, focus, currentIdOf);
  const entries = mergeTimelineEntries(messages, NOBODY);
  const newDividerId = useGroupReadMarks(relayUrl, groupId, entries, hasMore);
  const newest = messages.findLast(({ kind }) => kind === CHAT_MESSAGE_KIND);
  const commands = useSlashActions({ relayUrl, groupId, newest });
  // Whoever reads something there was let in.
  const isWaiting = props.isPerhapsWaiting === true && !transport.isLoading && messages.length === 0;
  const isShut = isWaiting || (group?.isPrivate === true && !canWrite && !props.membershipPending);
  const isGone = canWrite && !group && !isStateLoading && !transport.isLoading && !syncFailed;
  const obstacle = isGone ? 'gone' : isWaiting ? 'waiting' : canWrite ? undefined : 'joinToSend';
  const people: readonly Pubkey[] = [...new Set([...admins.map(({ pubkey }) => pubkey), ...members])];
  return (
    <>
      <Conversation
        id={`${relayUrl} ${groupId}`}
        room={room}
        transport={transport}
        allMessages={allMessages}
        entries={entries}
        newDividerId={newDividerId}
        syncFailed={syncFailed && !isShut}
        header={header}
        // The list has read how far the group is.
        threads={{ rootId: focus.threadRoot, onRead: () => {} }}
        emptyState={
          <EmptyState icon={isShut ? <Lock /> : <MessageCircleDashed />}>
            {formatMessage(isShut ? MESSAGES.membersOnly : MESSAGES.empty)}
          </EmptyState>
        }
        found={
          search.active && (
            <GroupFoundMessages {...{ relayUrl, groupId, search }} query={searchQuery} known={allMessages} />
          )
        }
        insteadOfComposer={
          props.membershipPending ? <ComposerSkeleton /> : obstacle && <WritingNotice obstacle={obstacle} />
        }
        writing={{
          relayUrl,
          groupId,
          canModerate,
          mentionPubkeys: people,
          bots: { pubkeys: people, relays: [relayUrl] },
          attachments: { isEncrypted: false, lifetimeSecs: 0 },
          placeholder: group?.name && formatMessage(MESSAGES.placeholder, { channel: group.name }),
          shareAs: group && { label: group.name, iconUrl: group.picture },
          onSlashAction: commands.onSlashAction,
          send: (content, tags) => send({ kind: CHAT_MESSAGE_KIND, content, tags }),
        }}
      />
      {commands.dialog}
    </>
  );
}

/** In place of the composer. */
function WritingNotice({ obstacle }: { readonly obstacle: 'gone' | 'waiting' | 'joinToSend' }) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  return (
    <div className="flex flex-none flex-wrap items-center justify-center gap-2 border-t border-line px-4 py-3 pb-[calc(0.75rem+env(safe-area-inset-bottom))] text-sm text-muted-foreground">
      {user
        ? formatMessage(MESSAGES[obstacle])
        : formatMessage(MESSAGES.joinPrompt, {
            join: (label: ReactNode[]) => (
              <SignInButton key="join" variant="primary" size="small">
                {label}
              </SignInButton>
            ),
            text: (text: ReactNode[]) => <span key="text">{text}</span>,
          })}
    </div>
  );
}

/** Links name messages as they were. One that was edited since has another id, and with it another address. */
function useCurrentAddress(
  room: Nip29Route,
  { messageId, threadRoot }: GroupFocus,
  currentIdOf: (id: string) => string,
): void {
  const navigate = useNavigate();
  const { hash, search, state } = useLocation();
  const nowAt = { messageId: messageId && currentIdOf(messageId), threadRoot: threadRoot && currentIdOf(threadRoot) };
  const isOld = nowAt.messageId !== messageId || nowAt.threadRoot !== threadRoot;
  const address = isOld ? buildRoutePath({ ...room, ...nowAt }) + search + hash : undefined;
  useEffect(() => {
    if (address) void navigate(address, { replace: true, state });
  }, [address, navigate, state]);
}
