import { Suspense, useEffect, useState, type ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { HAS_GROUP_PAGES } from '#src/core/config/build-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import {
  backgroundFor,
  ProfileOverlayContext,
  routeStateOf,
  SettingsOverlayContext,
} from '#src/shell/routes/overlays.ts';
import { parsePageAddress, type PageAddress } from '#src/shell/routes/route-path.ts';
import {
  PageIdContext,
  RouterContext,
  useLocation,
  useNavigate,
  type Location,
  type RouterState,
} from '#src/shell/routes/router.tsx';
import { BootSplash } from '#src/shell/ui/status/boot-splash.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { HomeRedirect } from './home-redirect.tsx';
import { isHomeLikeRoute } from './home-like-route.ts';
import { PAGES } from '#src/layout/pages.ts';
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

export const MainLayout = lazyPart('reading', async () => (await import('#src/layout/main-layout.tsx')).MainLayout);

const NotFound = lazyPart('elsewhere', async () => (await import('#src/shell/ui/status/not-found.tsx')).NotFound);

const KitPage = import.meta.env.DEV
  ? lazyPart('elsewhere', async () => (await import('./kit-with-pages.tsx')).KitWithPages)
  : undefined;

/** Pages without the navigation rail. */
const BARE: readonly PageAddress['kind'][] = ['home', 'welcome', 'join', 'kit'];

/** The page for each kind of address. `parsePageAddress` defines which addresses exist. */
const PAGE_OF: Readonly<Record<PageAddress['kind'], ReactNode>> = {
  home: <HomeRedirect />,
  tavrine: (
    <RequireCommunity>
      <PAGES.TavrinePage />
    </RequireCommunity>
  ),
  'community-history': (
    <RequireCommunity>
      <PAGES.HistoryAuditPage />
    </RequireCommunity>
  ),
  dm: (
    <RequireDms>
      <PAGES.DMsPage />
    </RequireDms>
  ),
  discover: <PAGES.DiscoverPage />,
  notifications: signedIn(<PAGES.NotificationsPage />),
  invites: signedIn(<PAGES.InvitesPage />),
  settings: signedIn(<PAGES.SettingsPage />),
  mesh: signedIn(<PAGES.MeshPage />),
  join: <JoinRoute />,
  invite: <InviteRoute />,
  gift: <PAGES.GiftPage />,
  share: signedIn(<PAGES.SharePage />),
  user: <UserRoute />,
  changelog: <PAGES.ChangelogPage />,
  downloads: <PAGES.DownloadsPage />,
  privacy: <PAGES.PrivacyPolicyPage />,
  terms: <PAGES.TermsPage />,
  support: <PAGES.SupportPage />,
  remoteloginsuccess: <PAGES.RemoteLoginSuccessPage />,
  kit: KitPage ? <KitPage /> : <UserRoute />,
  'former-dms': <DmsRedirect />,
  nip29: HAS_GROUP_PAGES ? <PAGES.GroupsPage /> : <ToStart />,
  // Addresses of other builds, for features that this one doesn't have.
  welcome: <ToStart />,
  create: <ToStart />,
  'discord-import': <ToStart />,
};

/** Renders the page for the current address. The page beneath an overlay stays unchanged. */
export function AppRoutes() {
  const location = useLocation();
  const navigate = useNavigate();
  const settings = useSettingsOverlayController(location, navigate);
  const profile = useProfileOverlay(location);
  const shown = useStableLocation(backgroundFor(location));
  const page = parsePageAddress(shown.pathname);
  const isBare = !page || BARE.includes(page.kind);
  const hasFrame = useKeptFrame(isBare);
  // The last navigation may belong to an overlay, so the page doesn't get its type.
  const pageRouter: RouterState = { location: shown, navigationType: 'POP' };
  const content = page ? PAGE_OF[page.kind] : <NotFound />;
  useEffect(() => {
    if (isHomeLikeRoute(shown.pathname)) return undefined;
    const frame = requestAnimationFrame(markBootSettled);
    return () => cancelAnimationFrame(frame);
  }, [shown.pathname]);
  return (
    <ProfileOverlayContext value={profile}>
      <SettingsOverlayContext value={settings}>
        <RouterContext value={pageRouter}>
          <PageIdContext value={page ? idOf(page) : ''}>
            <Suspense fallback={<BootSplash />}>
              {hasFrame ? <MainLayout isBare={isBare}>{content}</MainLayout> : content}
            </Suspense>
          </PageIdContext>
        </RouterContext>
      </SettingsOverlayContext>
    </ProfileOverlayContext>
  );
}

function signedIn(page: ReactNode): ReactNode {
  return <RequireSignIn>{page}</RequireSignIn>;
}

/**
 * The frame also contains calls and mini-apps. So once it is mounted it stays, even around pages that don't show it.
 */
function useKeptFrame(isBare: boolean): boolean {
  const isSignedIn = useCurrentUser().user !== undefined;
  const [wasThere, setThere] = useState(!isBare);
  const isThere = !isBare || (wasThere && isSignedIn);
  if (isThere !== wasThere) setThere(isThere);
  return isThere;
}

function idOf(page: PageAddress): string {
  if ('communityId' in page) return page.communityId;
  return 'id' in page ? page.id : '';
}

function useProfileOverlay(location: Location) {
  const [openingFrom, setOpeningFrom] = useState<Location>();
  const isOverlay = routeStateOf(location).backgroundLocation !== undefined;
  return {
    pubkey: isOverlay ? profileOverlayPubkey(location.pathname) : undefined,
    opening: openingFrom === location,
    begin: () => setOpeningFrom(location),
  };
}

/** The public key of a profile, if the path is a single word that identifies one. */
function profileOverlayPubkey(path: string): Pubkey | undefined {
  const [word, ...others] = path.split('/').filter(Boolean);
  return word && others.length === 0 ? toHexPubkey(word) : undefined;
}

/**
 * Returns the same object until the address changes, because other changes in the history, such as its state, don't
 * concern the page.
 */
function useStableLocation(location: Location): Location {
  const [stable, setStable] = useState(location);
  const isSame = (['key', 'pathname', 'search', 'hash'] as const).every((part) => stable[part] === location[part]);
  if (isSame) return stable;
  setStable(location);
  return location;
}
