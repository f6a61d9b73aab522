import { ChevronRight, MessageCircleDashed, MessageCircleQuestion, SearchX } from 'lucide-react';
import type { ReactNode } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { usePinnedDms } from '#src/accounts/lists/follows/use-chosen-conversations.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useFollowedProfileMatches } from '#src/chat/composer/complete/use-profile-search.ts';
import { isNoteToSelf } from '../../conversation-key.ts';
import { useDm17HistoryIncomplete } from '../../inbox/use-dm17-history.ts';
import { useDmSearch } from '../../side/use-dm-search.ts';
import { RecipientRow } from '../starting/recipient-row.tsx';
import { ROW } from './conversation-row.tsx';
import { ListedConversations, type SharedRowProps } from './listed-conversations.tsx';
import type { ConversationLists } from './use-conversation-lists.ts';

const MESSAGES = messageDescriptorMap({
  pinned: { id: 'dmsPage.list.pinned', defaultMessage: 'Pinned' },
  recent: { id: 'dmsPage.list.recent', defaultMessage: 'Recent' },
  empty: { id: 'dmsPage.list.empty', defaultMessage: 'No conversations yet. Start one with the + button.' },
  noResults: { id: 'dmsPage.list.noResults', defaultMessage: 'No results found.' },
  peopleYouFollow: { id: 'dmsPage.list.peopleYouFollow', defaultMessage: 'People you follow' },
  historyIncomplete: {
    id: 'dmsPage.list.historyIncomplete',
    defaultMessage: 'Older messages are still downloading, so some may not show up yet.',
  },
  requestsTitle: { id: 'dmsPage.requests.entryTitle', defaultMessage: 'Message requests' },
  requestsCount: {
    id: 'dmsPage.requests.entryCount',
    defaultMessage: "{count, plural, one {# person you don't follow} other {# people you don't follow}}",
  },
});

const SKELETON_WIDTHS = [70, 45, 58, 38, 64, 50, 72, 42, 55, 66, 34, 61, 47, 75, 40, 53];

export interface InboxRowsProps {
  readonly lists: ConversationLists;
  /** Undefined when not searching. */
  readonly query: string | undefined;
  readonly rowProps: SharedRowProps;
  readonly onRequests: () => void;
  readonly onStart: (pubkeys: readonly string[]) => void;
}

/** Conversations with people whom the account knows. */
export function InboxRows({ lists, onRequests, onStart, query = '', rowProps }: InboxRowsProps): ReactNode {
  const { formatMessage } = useAppIntl();
  const self = useCurrentUser().user?.pubkey;
  const showsRequests = useSetting('showDmRequests');
  const { isPinned } = usePinnedDms();
  const { inbox, isLoading, old, requests } = lists;
  if (isLoading && !inbox.some(({ indexedLatest }) => indexedLatest)) return <ListSkeleton />;
  if (query.trim()) return <FoundRows lists={lists} query={query} rowProps={rowProps} onStart={onStart} />;

  const pinned = inbox.filter(({ key }) => isPinned(key));
  const others = inbox.filter(({ key }) => !isPinned(key));
  const isEmpty = inbox.every(({ key }) => isNoteToSelf(key, self)) && requests.length === 0;
  return (
    <>
      {showsRequests && requests.length > 0 && <RequestsEntry count={requests.length} onClick={onRequests} />}
      {pinned.length > 0 && <Heading>{formatMessage(MESSAGES.pinned)}</Heading>}
      <ListedConversations {...rowProps} rows={pinned} previews={old.previews} />
      {pinned.length > 0 && others.length > 0 && <Heading>{formatMessage(MESSAGES.recent)}</Heading>}
      <ListedConversations {...rowProps} rows={others} previews={old.previews} offset={pinned.length} />
      {isEmpty && <EmptyInbox />}
    </>
  );
}

function EmptyInbox() {
  const { formatMessage } = useAppIntl();
  const isIncomplete = useDm17HistoryIncomplete();
  if (isIncomplete === undefined) return null;
  return isIncomplete ? (
    <HistoryIncomplete />
  ) : (
    <EmptyState icon={<MessageCircleDashed />}>{formatMessage(MESSAGES.empty)}</EmptyState>
  );
}

type FoundRowsProps = Omit<InboxRowsProps, 'onRequests'> & { readonly query: string };

/** Conversations with matching names or messages, and matching people to start one with. */
function FoundRows({ lists: { inbox, old, requests }, onStart, query, rowProps }: FoundRowsProps) {
  const { formatMessage } = useAppIntl();
  const self = useCurrentUser().user?.pubkey;
  const { isPinned } = usePinnedDms();
  const isIncomplete = useDm17HistoryIncomplete();
  const hits = useDmSearch(query, old.events);
  const listed = new Set<string>([...inbox, ...requests].map(({ key }) => key));
  const people = useFollowedProfileMatches(query).filter(({ pubkey }) => pubkey !== self && !listed.has(pubkey));
  return (
    <>
      {isIncomplete && <HistoryIncomplete />}
      <ListedConversations
        {...rowProps}
        rows={inbox.toSorted((a, b) => Number(isPinned(b.key)) - Number(isPinned(a.key)))}
        previews={old.previews}
        query={query}
        matches={hits}
      />
      {/* Each row decides itself whether it matches, so CSS hides this text when there is any row. */}
      {people.length === 0 && (
        <EmptyState icon={<SearchX />} className="[a~&]:hidden">
          {formatMessage(MESSAGES.noResults)}
        </EmptyState>
      )}
      {people.length > 0 && <Heading>{formatMessage(MESSAGES.peopleYouFollow)}</Heading>}
      {people.map(({ pubkey }) => (
        <RecipientRow key={pubkey} pubkey={pubkey as Pubkey} onSelect={() => onStart([pubkey])} />
      ))}
    </>
  );
}

function HistoryIncomplete() {
  const { formatMessage } = useAppIntl();
  return (
    <p role="status" className="flex gap-2 px-2 py-2 text-xs text-muted-foreground">
      <Spinner className="size-4 flex-none" />
      {formatMessage(MESSAGES.historyIncomplete)}
    </p>
  );
}

const Heading = ({ children }: { readonly children: string }) => <h2 className="caps px-2 pt-3 pb-1">{children}</h2>;

function RequestsEntry({ count, onClick }: { readonly count: number; readonly onClick: () => void }) {
  const { formatMessage } = useAppIntl();
  return (
    <button type="button" onClick={onClick} className={`${ROW} hover:bg-wash`}>
      <span className="grid size-12 flex-none place-items-center rounded-full bg-wash-2 text-muted-foreground">
        <MessageCircleQuestion aria-hidden className="size-5" />
      </span>
      <span className="grid min-w-0 flex-1">
        <span className="truncate text-base font-medium">{formatMessage(MESSAGES.requestsTitle)}</span>
        <span className="truncate text-sm text-muted-foreground">
          {formatMessage(MESSAGES.requestsCount, { count })}
        </span>
      </span>
      <ChevronRight aria-hidden className="size-3.5 stroke-2 text-muted-foreground" />
    </button>
  );
}

const ListSkeleton = () => (
  <div aria-hidden>
    {SKELETON_WIDTHS.map((width) => (
      <div key={width} className={ROW}>
        <Skeleton className="size-12 flex-none rounded-full" />
        <span className="grid min-w-0 flex-1 gap-2">
          <Skeleton className="h-4 w-28 max-w-full" />
          <Skeleton className="h-3" style={{ width: `${width}%` }} />
        </span>
      </div>
    ))}
  </div>
);
