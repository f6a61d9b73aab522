import { ArrowLeft, CheckCheck, Search, Plus } from 'lucide-react';
import { useDeferredValue, useRef, useState, type ReactNode, type UIEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { AccountArea } from '#src/shell/ui/panes/account-area.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { PointMenu, useContextMenuState } from '#src/shell/ui/menus/point-menu.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { ChatSearchBar } from '#src/chat/timeline/panels/header/chat-search-bar.tsx';
import { CallBarSlot } from '#src/chat/timeline/room/stage-slots.tsx';
import { needsDecryptConsent, useDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { useDmAccount, useHasNip44Signer } from '../../inbox/use-dm17-context.ts';
import { useNip04Supported } from '../../legacy/use-nip04-supported.ts';
import { useHasUnreadDms } from '../../read-marks/unread-dms.ts';
import type { DmConversationKey } from '../../types.ts';
import { LockedBanner } from '../conversation/old-messages.tsx';
import { useNamesAhead } from '../people/use-names-ahead.ts';
import { NO_ENCRYPTION } from '../no-encryption.ts';
import { DmInboxNotice } from '../starting/dm-inbox-notice.tsx';
import type { ConversationListRow } from './assemble-rows.ts';
import { ConversationMenu } from './conversation-menu.tsx';
import { InboxRows } from './inbox-rows.tsx';
import { RequestRows } from './request-rows.tsx';
import type { ConversationLists } from './use-conversation-lists.ts';

const MESSAGES = messageDescriptorMap({
  messages: { id: 'dmsPage.list.messages', defaultMessage: 'Messages' },
  requests: { id: 'dmsPage.list.requests', defaultMessage: 'Requests' },
  markAllRead: { id: 'dmsPage.list.markAllRead', defaultMessage: 'Mark all as read' },
  search: { id: 'dmsPage.list.search', defaultMessage: 'Search conversations' },
  searchPlaceholder: { id: 'dmsPage.list.searchPlaceholder', defaultMessage: 'Search messages or people…' },
  closeSearch: { id: 'dmsPage.list.closeSearch', defaultMessage: 'Close search' },
  newMessage: { id: 'dmsPage.newMessage', defaultMessage: 'New message' },
});

const MORE_BEFORE_END_PX = 300;
const NO_KEYS: readonly DmConversationKey[] = [];

export type ListView = 'inbox' | 'requests';

export interface ConversationListProps {
  readonly lists: ConversationLists;
  readonly view: ListView;
  readonly onViewChange: (view: ListView) => void;
  /** The open conversation. */
  readonly active: DmConversationKey | undefined;
  readonly onSelect: (key: DmConversationKey) => void;
  readonly onClose: (rows: readonly ConversationListRow[]) => void;
  /** Opens the panel for a new message. */
  readonly onCompose: () => void;
  readonly onStart: (pubkeys: readonly string[]) => void;
}

/** All conversations. Those from strangers have a separate view. */
export function ConversationList(props: ConversationListProps) {
  const { active, lists, onClose, onSelect, onViewChange, view } = props;
  const { formatMessage } = useAppIntl();
  const [query, setQuery] = useState<string>();
  // Keeps the text field responsive while many rows are filtered.
  const wanted = useDeferredValue(query);
  useNamesAhead(query === undefined ? NO_KEYS : lists.inbox.map(({ key }) => key));
  const [menuKey, setMenuKey] = useState<DmConversationKey>();
  const menu = useContextMenuState();
  const scroller = useRef<HTMLDivElement>(null);
  const hasNip04 = useNip04Supported();
  const decrypting = useDeclinedDecrypting();
  const isAble = useHasNip44Signer() || hasNip04;
  const rowProps = {
    active,
    isMediaHeld: lists.isMediaHeld,
    scroller,
    onSelect,
    onContextMenu: (event: Parameters<typeof menu.onContextMenu>[0], key: DmConversationKey) => {
      setMenuKey(key);
      menu.onContextMenu(event);
    },
  };
  const shown = view === 'inbox' ? lists.inbox : lists.requests;
  const menuRow = shown.find(({ key }) => key === menuKey);
  const loadMore = ({ currentTarget: { clientHeight, scrollHeight, scrollTop } }: UIEvent) => {
    const { hasMore, isLoadingMore, loadMore: load } = lists.old;
    if (scrollHeight - scrollTop - clientHeight < MORE_BEFORE_END_PX && hasMore && !isLoadingMore) void load();
  };
  return (
    <aside className="flex w-72 min-w-0 flex-none flex-col border-r border-chrome-divider bg-chrome xl:w-80 swipes:w-auto swipes:flex-1 swipes:border-r-0">
      <header className="relative flex min-h-[calc(3rem+env(safe-area-inset-top))] flex-none items-center gap-1 border-b border-chrome-divider bg-inherit ps-4 pe-2 pt-[env(safe-area-inset-top)] touch:min-h-[calc(3.25rem+env(safe-area-inset-top))]">
        {view === 'requests' ? (
          <button
            type="button"
            onClick={() => onViewChange('inbox')}
            className="cut-sm -ms-2 flex h-8 items-center gap-2 px-2 text-base font-semibold hover:bg-wash touch:h-11"
          >
            <ArrowLeft aria-hidden />
            {formatMessage(MESSAGES.requests)}
          </button>
        ) : (
          <>
            <h1
              ref={active ? undefined : takeLostFocus}
              tabIndex={-1}
              className="min-w-0 flex-1 truncate text-base font-semibold"
            >
              {formatMessage(MESSAGES.messages)}
            </h1>
            <MarkAllRead onClick={lists.markAllRead} />
            <IconButton
              label={formatMessage(MESSAGES.search)}
              aria-pressed={query !== undefined}
              onClick={() => setQuery('')}
              className="touch:size-11"
            >
              <Search />
            </IconButton>
            <IconButton label={formatMessage(MESSAGES.newMessage)} onClick={props.onCompose} className="touch:size-11">
              <Plus />
            </IconButton>
            {query !== undefined && (
              <ChatSearchBar
                inList
                query={query}
                onChange={setQuery}
                label={formatMessage(MESSAGES.search)}
                placeholder={formatMessage(MESSAGES.searchPlaceholder)}
                closeLabel={formatMessage(MESSAGES.closeSearch)}
                onClose={() => setQuery(undefined)}
              />
            )}
          </>
        )}
      </header>
      <div
        ref={scroller}
        onScroll={loadMore}
        className="flex min-h-0 flex-1 touch-list flex-col overflow-y-auto overscroll-contain p-2"
      >
        {!isAble ? (
          <p className="m-auto p-4 text-center text-balance text-muted-foreground">{formatMessage(NO_ENCRYPTION)}</p>
        ) : view === 'requests' ? (
          <RequestRows rows={lists.requests} onDismissAll={() => onClose(lists.requests)} rowProps={rowProps} />
        ) : (
          <>
            <DmInboxNotice isDismissible className="mb-2 flex-none" />
            {decrypting.isDeclined && <LockedBanner onDecrypt={decrypting.allow} />}
            <InboxRows
              lists={lists}
              query={wanted}
              rowProps={rowProps}
              onRequests={() => onViewChange('requests')}
              onStart={props.onStart}
            />
          </>
        )}
        {lists.old.isLoadingMore && <Spinner className="mx-auto my-3 size-5" />}
      </div>
      <footer className="border-t border-chrome-divider px-2 pt-1.5 pb-[calc(0.5rem+env(safe-area-inset-bottom))]">
        <CallBarSlot />
        <AccountArea />
      </footer>
      <PointMenu menu={menu} className="w-48">
        {menuRow && (
          <ConversationMenu row={menuRow} isRequest={view === 'requests'} onClose={(row) => onClose([row])} />
        )}
      </PointMenu>
    </aside>
  );
}

/** A user who has declined decryption sees no new messages, so the list offers to allow it. */
function useDeclinedDecrypting() {
  const account = useDmAccount();
  const { allow, declined } = useDecryptConsent();
  return { isDeclined: declined && account !== undefined && needsDecryptConsent(account.method), allow };
}

function MarkAllRead({ onClick }: { readonly onClick: () => void }): ReactNode {
  const { formatMessage } = useAppIntl();
  return (
    useHasUnreadDms() && (
      <IconButton label={formatMessage(MESSAGES.markAllRead)} onClick={onClick} className="touch:size-11">
        <CheckCheck />
      </IconButton>
    )
  );
}
