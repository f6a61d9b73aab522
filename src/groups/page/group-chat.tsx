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
  /** The message and the thread in the page's address. */
  readonly focus: GroupFocus;
  /** Shown above the messages. A thread is shown next to both. */
  readonly header: ReactNode;
  /** Whether the user is signed in and a member. */
  readonly canWrite: boolean;
  /** Whether that is still unknown. */
  readonly membershipPending?: boolean;
  /** Whether the user has requested to join and may still be waiting. */
  readonly isPerhapsWaiting?: boolean;
  readonly canModerate: boolean;
  readonly calendar?: ChannelCalendar | undefined;
  /** The text in the page's search field. */
  readonly searchQuery?: string;
}

/** The conversation of a relay group. */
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
  // Users who can read messages have been admitted.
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
        // The group's read position also covers its threads.
        threads={{ rootId: focus.threadRoot, onRead: () => {} }}
        emptyState={
          <EmptyState icon={isShut ? <Lock /> : <MessageCircleDashed />}>
            {formatMessage(isShut ? MESSAGES.membersOnly : MESSAGES.empty)}
          </EmptyState>
        }
        found={
          search.active && (
            <GroupFoundMessages {...{ relayUrl, groupId, search, transport }} query={searchQuery} known={allMessages} />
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

/** Replaces the composer and says why the user can't write. */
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

/**
 * Links contain the id that a message had when they were created. If it was edited since, this redirects to its current
 * address.
 */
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
