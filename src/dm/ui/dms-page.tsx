import { MessagesSquare } from 'lucide-react';
import { useEffect, useState } from 'react';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { useUncoverPage } from '#src/core/sync/page-cover.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { buildRoutePath, parseRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';
import { useAcceptedDms } from '#src/accounts/lists/follows/use-chosen-conversations.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { usePerfMarkOnce } from '#src/chat/timeline/list/use-perf-mark-once.ts';
import { RoomMain } from '#src/chat/timeline/room/room-main.tsx';
import { decodeConversationRoute, joinPeerKey, splitPeerKey } from '../conversation-key.ts';
import { dm17FirstPageStored } from '../inbox/scan-inbox.ts';
import { StartedConversationsProvider } from '../index/started-conversations-provider.tsx';
import { useClosedDms } from '../side/use-closed-dms.ts';
import type { DmConversationKey } from '../types.ts';
import { DmConversationView } from './conversation/dm-conversation-view.tsx';
import type { ConversationListRow } from './list/assemble-rows.ts';
import { ConversationList, type ListView } from './list/conversation-list.tsx';
import { markOf, useConversationLists } from './list/use-conversation-lists.ts';
import { useDmConversationName } from './people/use-conversation-name.ts';
import { NewMessagePanel } from './starting/new-message-panel.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'serverRail.directMessages', defaultMessage: 'Direct messages' },
  select: { id: 'dmsPage.selectConversation', defaultMessage: 'Select a conversation' },
  newMessage: { id: 'dmsPage.newMessage', defaultMessage: 'New message' },
});

const NOBODY: readonly never[] = [];

const pathOf = (peer?: DmConversationKey): string => buildRoutePath({ kind: 'dm', ...(peer && { peer }) });

export const DMsPage = () => (
  <StartedConversationsProvider>
    <Conversations />
  </StartedConversationsProvider>
);

/** The list, next to the open conversation or the panel for a new one. On phones, these cover the list. */
function Conversations() {
  const navigate = useNavigate();
  const swipes = useSwipeRailLayout();
  const { active, messageId } = useActiveConversation();
  useConversationTitle(active);
  const [lastOpened, setLastOpened] = useState(active);
  const [isComposing, setComposing] = useState(false);
  if (active && active !== lastOpened) setLastOpened(active);
  const lists = useConversationLists(active);
  useFirstScreenMark(!active && !lists.isLoading);
  const [view, setView] = useListView(
    lists.requests.length > 0,
    active && lists.isRequest(active) ? active : undefined,
  );
  const { closeMany, reopen } = useClosedDms();
  const { accept } = useAcceptedDms();
  useAndroidBack(
    () => {
      setView('inbox');
      return true;
    },
    view === 'requests' && !active && !isComposing,
    'overlay',
  );

  // On phones, the last conversation stays mounted while the list is shown, so that it can be swiped back.
  const shown = active ?? (swipes && !isComposing ? lastOpened : undefined);
  const leave = () => {
    setComposing(false);
    void navigate(pathOf());
  };
  const compose = () => {
    void navigate(pathOf());
    setComposing(true);
  };
  const start = (pubkeys: readonly string[]) => {
    const key = joinPeerKey([...new Set(pubkeys)].toSorted());
    reopen(key);
    for (const peer of splitPeerKey(key)) accept(peer);
    setComposing(false);
    void navigate(pathOf(key));
  };
  const close = (rows: readonly ConversationListRow[]) => {
    closeMany(rows.map(markOf));
    const isClosing = (key: DmConversationKey | undefined) => rows.some((row) => row.key === key);
    if (isClosing(lastOpened)) setLastOpened(undefined);
    if (isClosing(active)) void navigate(pathOf());
  };
  return (
    <RoomMain
      scope={shown && { kind: 'dm', conversation: shown }}
      reveal={{
        open: !active && !isComposing,
        onReveal: leave,
        onClose: () => lastOpened && void navigate(pathOf(lastOpened)),
        canClose: lastOpened !== undefined,
        underlay: (
          <>
            <RailSlot />
            <ConversationList
              lists={lists}
              view={view}
              onViewChange={setView}
              active={active}
              onSelect={() => setComposing(false)}
              onClose={close}
              onCompose={compose}
              onStart={start}
            />
          </>
        ),
      }}
    >
      {shown ? (
        <DmConversationView
          key={shown}
          conversation={shown}
          focusMessageId={messageId}
          isRequest={lists.isRequest(shown)}
          isStranger={lists.isStranger(shown)}
          isMediaHeld={lists.isMediaHeld(shown)}
          onAccept={() => splitPeerKey(shown).forEach((peer) => accept(peer))}
          onBack={leave}
          onBlocked={() => {
            setLastOpened(undefined);
            leave();
          }}
        />
      ) : isComposing ? (
        <NewMessagePanel onSelectRecipients={start} onCancel={leave} />
      ) : (
        <NothingOpen onCompose={compose} />
      )}
    </RoomMain>
  );
}

function useConversationTitle(active: DmConversationKey | undefined): void {
  const { formatMessage } = useAppIntl();
  const { name } = useDmConversationName(active ? splitPeerKey(active) : NOBODY);
  usePageTitle(active ? name : formatMessage(MESSAGES.title));
}

/** Lets deferred work start once the list has rendered and contains the new messages. */
function useFirstScreenMark(isListDrawn: boolean): void {
  const self = useCurrentUser().user?.pubkey;
  usePerfMarkOnce('dm.list painted', isListDrawn);
  useEffect(() => {
    if (self && isListDrawn) void dm17FirstPageStored(self).then(markBootSettled);
  }, [self, isListDrawn]);
  useUncoverPage(isListDrawn);
}

/** The conversation and the message in the page's address. */
function useActiveConversation() {
  const self = useCurrentUser().user?.pubkey;
  const route = parseRoutePath(useLocation().pathname);
  if (route?.kind !== 'dm' || !route.peer) return {};
  return { active: decodeConversationRoute(route.peer, self), messageId: route.messageId };
}

/**
 * The open view of the list. Opening a request switches to the requests; when there are none left, the inbox is shown.
 */
function useListView(
  hasRequests: boolean,
  openRequest: DmConversationKey | undefined,
): [view: ListView, setView: (view: ListView) => void] {
  const [view, setView] = useState<ListView>('inbox');
  const [followed, setFollowed] = useState<DmConversationKey>();
  if (followed !== openRequest) {
    setFollowed(openRequest);
    if (openRequest) setView('requests');
  } else if (!hasRequests && view === 'requests') {
    // Otherwise the next message request would switch the view by itself.
    setView('inbox');
  }
  return [view, setView];
}

function NothingOpen({ onCompose }: { readonly onCompose: () => void }) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="m-auto grid justify-items-center gap-3 p-6 text-center">
      <MessagesSquare aria-hidden className="size-12 stroke-1 text-muted-foreground opacity-60" />
      <p className="text-muted-foreground">{formatMessage(MESSAGES.select)}</p>
      <Button onClick={onCompose}>{formatMessage(MESSAGES.newMessage)}</Button>
    </div>
  );
}
