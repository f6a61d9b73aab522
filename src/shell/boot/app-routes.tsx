import { Suspense, useEffect, useState, type ReactNode } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { matchRoute, type Route } from '#src/shell/routes/match-route.ts';
import {
  backgroundFor,
  ProfileOverlayContext,
  routeStateOf,
  SettingsOverlayContext,
} from '#src/shell/routes/overlays.ts';
import { TAVRINE_PANES } from '#src/shell/routes/panes.ts';
import {
  ParamsContext,
  RouterContext,
  useLocation,
  useNavigate,
  type Location,
  type RouterState,
} from '#src/shell/routes/router.tsx';
import { BootSplash } from '#src/shell/ui/boot-splash.tsx';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import { NotFound } from '#src/shell/ui/not-found.tsx';
import { HomeRedirect } from './home-redirect.tsx';
import { isHomeLikeRoute } from './home-like-route.ts';
import { PAGES } from '#src/shell/layout/pages.ts';
import {
  DmsRedirect,
  InviteRoute,
  JoinRoute,
  RequireCommunity,
  RequireDms,
  RequireSignIn,
  ToStart,
  UserRoute,
} from './route-guards.tsx';
import { useSettingsOverlayController } from './use-settings-overlay-controller.ts';

export const MainLayout = lazyPart(async () => (await import('#src/shell/layout/main-layout.tsx')).MainLayout);

interface PageRoute extends Route {
  readonly element: ReactNode;
  /** Without the rail and what belongs to it. */
  readonly isBare?: boolean;
}

const community = (path: string, page: ReactNode = <PAGES.TavrinePage />): PageRoute => ({
  path: `c/:communityId${path}`,
  element: <RequireCommunity>{page}</RequireCommunity>,
});
const messages = (path: string): PageRoute => ({
  path,
  element: (
    <RequireDms>
      <PAGES.DMsPage />
    </RequireDms>
  ),
});
const signedIn = (path: string, page: ReactNode): PageRoute => ({
  path,
  element: <RequireSignIn>{page}</RequireSignIn>,
});
/** Paths of other builds, for features that this one does not offer. */
const retired = (path: string): PageRoute => ({ path, element: <ToStart /> });

const KitPage = import.meta.env.DEV
  ? lazyPart(async () => (await import('./kit-with-pages.tsx')).KitWithPages)
  : undefined;

/** A word in a path goes before a parameter in the same place, whatever their order here. */
const ROUTES: readonly PageRoute[] = [
  { path: '', element: <HomeRedirect />, isBare: true },
  { ...retired('welcome'), isBare: true },
  { path: 'join', element: <JoinRoute />, isBare: true },
  ...(KitPage ? [{ path: 'kit', element: <KitPage />, isBare: true }] : []),
  ...['', '/projects', '/inbox', '/:groupId', '/:groupId/m/:messageId'].map((path) => retired(`s/:server${path}`)),
  ...['', '/m/:messageId'].map((path) => retired(`s/:server/:groupId/t/:threadRoot${path}`)),
  community(''),
  community('/history', <PAGES.HistoryAuditPage />),
  ...TAVRINE_PANES.map((pane) => community(`/${pane}`)),
  community('/dialogs/:dialogId'),
  community('/dialogs/:dialogId/:dialogSource/t/:threadRoot'),
  community('/dialogs/:dialogId/:dialogSource/t/:threadRoot/m/:messageId'),
  community('/:channelId'),
  community('/:channelId/m/:messageId'),
  community('/:channelId/t/:threadRoot'),
  community('/:channelId/t/:threadRoot/m/:messageId'),
  { path: 'invite/:naddr', element: <InviteRoute /> },
  { path: 'gift/:from', element: <PAGES.GiftPage /> },
  { path: 'changelog', element: <PAGES.ChangelogPage /> },
  { path: 'downloads', element: <PAGES.DownloadsPage /> },
  { path: 'privacy', element: <PAGES.PrivacyPolicyPage /> },
  { path: 'terms', element: <PAGES.TermsPage /> },
  { path: 'support', element: <PAGES.SupportPage /> },
  { path: 'share', element: <PAGES.SharePage /> },
  { path: 'remoteloginsuccess', element: <PAGES.RemoteLoginSuccessPage /> },
  { path: 'discover', element: <PAGES.DiscoverPage /> },
  retired('create'),
  retired('import/discord'),
  signedIn('mesh', <PAGES.MeshPage />),
  signedIn('invites', <PAGES.InvitesPage />),
  signedIn('notifications', <PAGES.NotificationsPage />),
  messages('dm'),
  messages('dm/:peer'),
  messages('dm/:peer/m/:messageId'),
  { path: 'dms', element: <DmsRedirect /> },
  { path: 'dms/:peer', element: <DmsRedirect /> },
  signedIn('settings', <PAGES.SettingsPage />),
  { path: ':user', element: <UserRoute /> },
];

/** From the address to a page. An overlay leaves the page beneath it as it is. */
export function AppRoutes() {
  const location = useLocation();
  const navigate = useNavigate();
  const settings = useSettingsOverlayController(location, navigate);
  const profile = useProfileOverlay(location);
  const shown = useStableLocation(backgroundFor(location));
  const match = matchRoute(ROUTES, shown.pathname);
  // The last step of the history may have been that of an overlay, so it is none of the page's.
  const pageRouter: RouterState = { location: shown, navigationType: 'POP' };
  useEffect(() => {
    if (isHomeLikeRoute(shown.pathname)) return undefined;
    const frame = requestAnimationFrame(markBootSettled);
    return () => cancelAnimationFrame(frame);
  }, [shown.pathname]);
  return (
    <ProfileOverlayContext value={profile}>
      <SettingsOverlayContext value={settings}>
        <RouterContext value={pageRouter}>
          <ParamsContext value={match?.params ?? {}}>
            <Suspense fallback={<BootSplash />}>{match ? pageOf(match.route) : <NotFound />}</Suspense>
          </ParamsContext>
        </RouterContext>
      </SettingsOverlayContext>
    </ProfileOverlayContext>
  );
}

const pageOf = ({ element, isBare }: PageRoute): ReactNode => (isBare ? element : <MainLayout>{element}</MainLayout>);

function useProfileOverlay(location: Location) {
  const [openingFrom, setOpeningFrom] = useState<Location>();
  const isOverlay = routeStateOf(location).backgroundLocation !== undefined;
  return {
    pubkey: isOverlay ? profileOverlayPubkey(location.pathname) : undefined,
    opening: openingFrom === location,
    begin: () => setOpeningFrom(location),
  };
}

/** Whose profile a path of one word names. */
export function profileOverlayPubkey(path: string): Pubkey | undefined {
  const [word, ...others] = path.split('/').filter(Boolean);
  return word && others.length === 0 ? toHexPubkey(word) : undefined;
}

/** The same object until the address changes: other news of the history, such as its state, are none for a page. */
export function useStableLocation(location: Location): Location {
  const [stable, setStable] = useState(location);
  const isSame = (['key', 'pathname', 'search', 'hash'] as const).every((part) => stable[part] === location[part]);
  if (isSame) return stable;
  setStable(location);
  return location;
}
