import { ChevronRight, Inbox } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { requestDecryptConsent, useDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { tavrineInviteReadKey } from '#src/core/names/room-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SwipeRailPane } from '#src/shell/gestures/swipe-rail-pane.tsx';
import { useIsSettingsOverlayOpen } from '#src/shell/routes/overlays.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { UnlessAway } from '#src/shell/ui/status/unless-away.tsx';
import { ProfileCardProvider } from '#src/shell/ui/people/profile-preview-card.tsx';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';
import type { InviteInbox } from '#src/community/admin/invites/received/direct-invites.ts';
import { useClosedInviteCount } from '#src/community/admin/invites/received/closed-invites.ts';
import { useInviteInbox } from '#src/community/admin/invites/received/use-invite-inbox.ts';
import { StartedConversationsProvider } from '#src/dm/index/started-conversations-provider.tsx';
import { DirectInviteDetail } from './direct-invite-detail.tsx';
import { InviteRow } from './invite-row.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'invitesPage.title', defaultMessage: 'Invites' },
  empty: {
    id: 'invitesPage.empty',
    defaultMessage: 'No invites. When someone hands you the keys to an encrypted community, it’ll show up here.',
  },
  closed: {
    id: 'invitesPage.closed',
    defaultMessage:
      '{count, plural, one {An invite is waiting for your signer.} other {# invites are waiting for your signer.}}',
  },
  open: { id: 'invitesPage.open', defaultMessage: 'Open' },
  requests: { id: 'invitesPage.requests', defaultMessage: 'Requests ({count})' },
  noPending: { id: 'invitesPage.noPending', defaultMessage: 'You have no pending invites.' },
  selectInvite: { id: 'invitesPage.selectInvite', defaultMessage: 'Select an invite to review it.' },
});

/** The invites that the account has received. */
export const InvitesPage = () => (
  <StartedConversationsProvider>
    <ProfileCardProvider>
      <ReceivedInvites />
    </ProfileCardProvider>
  </StartedConversationsProvider>
);

/** The list, and the selected invite beside it. On phones, the invite covers the list. */
function ReceivedInvites() {
  const { formatMessage } = useAppIntl();
  const inbox = useInviteInbox();
  const closedCount = useClosedInviteCount();
  const [selectedId, setSelectedId] = useState<string>();
  useMarkRead(inbox);
  const all = [...inbox.items, ...inbox.requests];
  // Undefined once it has been answered, even on another device.
  const selected = all.find(({ invite }) => invite.wrapId === selectedId);
  const leave = () => setSelectedId(undefined);
  return (
    <SwipeRailPane
      open={!selected}
      onReveal={leave}
      onClose={() => {}}
      canClose={false}
      underlay={
        <>
          <RailSlot />
          <InviteList inbox={inbox} selectedId={selected?.invite.wrapId} onSelect={setSelectedId} />
        </>
      }
    >
      <main className="flex min-w-0 flex-1 flex-col overflow-y-auto bg-background pt-[env(safe-area-inset-top)] pb-[env(safe-area-inset-bottom)]">
        {selected ? (
          <DirectInviteDetail key={selected.invite.wrapId} invite={selected.invite} onDone={leave} onBack={leave} />
        ) : all.length + closedCount > 0 ? (
          <EmptyState icon={<Inbox />}>{formatMessage(MESSAGES.selectInvite)}</EmptyState>
        ) : (
          <UnlessAway>
            <EmptyState icon={<Inbox />}>{formatMessage(MESSAGES.noPending)}</EmptyState>
          </UnlessAway>
        )}
      </main>
    </SwipeRailPane>
  );
}

/** Marks all listed invites as read, unless the settings cover them. */
function useMarkRead({ items, requests }: InviteInbox): void {
  const { markRead } = useReadState();
  const isCovered = useIsSettingsOverlayOpen();
  const newest = Math.max(items[0]?.invite.receivedAt ?? 0, requests[0]?.invite.receivedAt ?? 0);
  useEffect(() => {
    if (newest > 0 && !isCovered) markRead(tavrineInviteReadKey, newest);
  }, [markRead, newest, isCovered]);
}

interface InviteListProps {
  readonly inbox: InviteInbox;
  readonly selectedId: string | undefined;
  readonly onSelect: (wrapId: string) => void;
}

function InviteList({ inbox: { items, requests, unreadCount }, onSelect, selectedId }: InviteListProps) {
  const { formatMessage, formatNumber } = useAppIntl();
  const closedCount = useClosedInviteCount();
  const heading = useRef<HTMLHeadingElement>(null);
  usePageTitle(formatMessage(MESSAGES.title));
  // The focused button disappears with the answered invite.
  useEffect(() => takeLostFocus(heading.current), [selectedId]);
  // Expanded if there are no other invites.
  const [isExpanded = items.length === 0, setExpanded] = useState<boolean>();
  const rowProps = ({ invite: { wrapId } }: InviteInbox['items'][number]) => ({
    key: wrapId,
    selected: wrapId === selectedId,
    onOpen: () => onSelect(wrapId),
  });
  return (
    <aside className="flex w-72 min-w-0 flex-none flex-col border-r border-chrome-divider bg-chrome xl:w-80 swipes:w-auto swipes:flex-1 swipes:border-r-0">
      <header className="flex min-h-[calc(3rem+env(safe-area-inset-top))] flex-none items-center gap-2 border-b border-chrome-divider px-4 pt-[env(safe-area-inset-top)] touch:min-h-[calc(3.25rem+env(safe-area-inset-top))]">
        <Inbox aria-hidden />
        <h1 ref={heading} tabIndex={-1} className="text-base font-semibold">
          {formatMessage(MESSAGES.title)}
        </h1>
        {unreadCount > 0 && <span className="num text-sm text-ring">{formatNumber(unreadCount)}</span>}
      </header>
      <div className="flex min-h-0 flex-1 touch-list flex-col overflow-y-auto overscroll-contain p-2">
        {closedCount > 0 && <ClosedInvites count={closedCount} />}
        {items.length + requests.length + closedCount === 0 && (
          <UnlessAway>
            <EmptyState icon={<Inbox />}>{formatMessage(MESSAGES.empty)}</EmptyState>
          </UnlessAway>
        )}
        {items.map((item) => {
          const { key, ...props } = rowProps(item);
          return <InviteRow key={key} item={item} {...props} />;
        })}
        {requests.length > 0 && (
          <button
            type="button"
            aria-expanded={isExpanded}
            onClick={() => setExpanded(!isExpanded)}
            className="cut-sm flex min-h-9 items-center gap-1 px-2 text-sm font-medium text-muted-foreground hover:bg-wash hover:text-foreground touch:min-h-11"
          >
            <ChevronRight aria-hidden className={cn('size-4 transition-transform', isExpanded && 'rotate-90')} />
            {formatMessage(MESSAGES.requests, { count: formatNumber(requests.length) })}
          </button>
        )}
        {isExpanded &&
          requests.map((item) => {
            const { key, ...props } = rowProps(item);
            return <InviteRow key={key} item={item} request {...props} />;
          })}
      </div>
    </aside>
  );
}

/** Opening this page asks for consent to decrypt the invites. Users who refused earlier get a button. */
function ClosedInvites({ count }: { readonly count: number }) {
  const { formatMessage } = useAppIntl();
  const { allow } = useDecryptConsent();
  useEffect(() => void requestDecryptConsent(), []);
  return (
    <p role="status" className="flex items-center gap-2 px-2 py-2 text-sm text-muted-foreground">
      <span className="min-w-0 flex-1">{formatMessage(MESSAGES.closed, { count })}</span>
      <Button size="small" onClick={allow}>
        {formatMessage(MESSAGES.open)}
      </Button>
    </p>
  );
}
