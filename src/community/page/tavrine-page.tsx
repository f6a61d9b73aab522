import { useEffect, useState } from 'react';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { RAIL_CHOICE } from '#src/shell/routes/rail-choice.ts';
import { buildRoutePath, parseRoutePath, type TavrineRoute } from '#src/shell/routes/route-path.ts';
import { Navigate, useLocation, useNavigationType } from '#src/shell/routes/router.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';
import { ProfileRelayHints } from '#src/chat/timeline/list/page/profile-relay-hints.tsx';
import { useLegacyFocusParams } from '#src/chat/timeline/list/page/use-legacy-focus-params.ts';
import { type MessageHome, MessageHomeContext } from '#src/chat/timeline/room/chat-scope.ts';
import { RoomMain } from '#src/chat/timeline/room/room-main.tsx';
import { ChannelColumn } from './column/channel-column.tsx';
import { MemberSide } from './members/member-side.tsx';
import { PageHeader } from './page-header.tsx';
import { PageMain } from './page-main.tsx';
import { PagePartsContext, type PageParts } from '#src/community/view/panes/page-parts.ts';
import { PageContexts } from './state/page-contexts.tsx';
import { defaultChannel } from './state/choose-channel.ts';
import { useCommunityPageState } from './state/use-community-page-state.ts';
import { useLastChannel } from './state/use-last-channel.ts';

const LastScreens = lazyPart('page', async () => (await import('./last-screens/last-screens.tsx')).LastScreens);
const CommunityUpkeep = lazyPart('page', async () => (await import('./state/community-upkeep.tsx')).CommunityUpkeep);

/** Communities whose feed was open when the user left them. Kept in memory, so that the user returns to the feed. */
const leftAtFeed = new Set<string>();

/** Handles all addresses below `/c/`. Mounts a new page for each community. */
export function TavrinePage(parts: PageParts) {
  const route = parseRoutePath(useLocation().pathname);
  if (route?.kind !== 'tavrine') return <Navigate to="/" replace />;
  return (
    <PagePartsContext value={parts}>
      <CommunityPageBody key={route.communityId} route={route} />
    </PagePartsContext>
  );
}

function CommunityPageBody({ route }: { readonly route: TavrineRoute }) {
  const page = useCommunityPageState(route);
  const { channel, channels, communityId, community, control, openChannel, view } = page;
  const { close, isOpen, reveal } = useListOpen(route);
  const swipes = useSwipeRailLayout();
  useLegacyFocusParams(
    view === 'channel' && channel ? { kind: 'tavrine', communityId, channelId: channel.idHex } : undefined,
  );

  const isBare = route.channelId === undefined && route.pane === undefined;
  useEffect(() => {
    if (route.pane === 'all') leftAtFeed.add(communityId);
    else if (!isBare) leftAtFeed.delete(communityId);
  }, [communityId, isBare, route.pane]);
  const lastChannel = useLastChannel(isBare ? communityId : undefined);
  // Depends on `isBare`, because the compiler would otherwise keep the result of the first visit.
  const landsInFeed = isBare && leftAtFeed.has(communityId);
  if (landsInFeed || (isBare && channel)) {
    const place = landsInFeed ? { pane: 'all' as const } : { channelId: channel?.idHex };
    return <Navigate to={buildRoutePath({ kind: 'tavrine', communityId, ...place })} replace />;
  }
  const landing = channel ?? (control && defaultChannel(channels, lastChannel));
  const cover = () => {
    if (isBare && landing) openChannel(landing.idHex);
    close();
  };
  const homeOf = (channelId: string): MessageHome | undefined => {
    const home = channels.find(({ idHex }) => idHex === channelId);
    if (!community || !home) return undefined;
    return { scope: { kind: 'tavrine', community, channel: home }, open: () => openChannel(home.idHex) };
  };
  // A pane doesn't belong to a channel.
  const scope = channel && !route.pane ? homeOf(channel.idHex)?.scope : undefined;
  return (
    <PageContexts page={page}>
      {community && <ProfileRelayHints relays={community.relays} />}
      <LaterPart>
        <CommunityUpkeep community={community} channels={channels} />
      </LaterPart>
      <RoomMain
        scope={scope}
        reveal={{
          open: isOpen,
          onReveal: reveal,
          onClose: cover,
          canClose: landing !== undefined || route.pane !== undefined,
          underlay: (
            <>
              <RailSlot />
              <ChannelColumn onSelect={close} />
            </>
          ),
        }}
      >
        <MessageHomeContext value={homeOf}>
          <PageMain route={route} header={<PageHeader onBack={reveal} />} />
        </MessageHomeContext>
      </RoomMain>
      {swipes && (
        <LaterPart>
          <LastScreens />
        </LaterPart>
      )}
      <MemberSide />
    </PageContexts>
  );
}

/** Whether the channel list is visible on screens where the page covers it. */
function useListOpen({ channelId, messageId, pane }: TavrineRoute) {
  const { key: visit, state } = useLocation();
  const cameBack = useNavigationType() === 'POP';
  const isListOnly = channelId === undefined && pane === undefined;
  const [list, setList] = useState({ visit, isOpen: isListOnly });
  if (list.visit !== visit) {
    const wantsPage = messageId !== undefined || state === RAIL_CHOICE || (cameBack && channelId !== undefined);
    setList({ visit, isOpen: isListOnly || (list.isOpen && !wantsPage) });
  }
  const setOpen = (isOpen: boolean) => setList({ visit, isOpen });
  return { isOpen: list.isOpen, reveal: () => setOpen(true), close: () => setOpen(false) };
}
