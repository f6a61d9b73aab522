import { useEffect } from 'react';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { BrowserRouter } from '#src/shell/routes/router.tsx';
import { OptionalPart } from '#src/shell/ui/optional-part.tsx';
import { Toaster, ToasterView } from '#src/shell/ui/toaster.tsx';
import { AppRoutes } from './app-routes.tsx';
import { OpenRouteListener } from './open-route-listener.tsx';
import { PAGES, type PageName } from '#src/shell/layout/pages.ts';
import { RouteNavigationProvider } from './route-navigation-provider.tsx';
import { SignedInServicesGate } from './signed-in-gates.tsx';
import { ThemePreview } from './theme-preview-place.tsx';

/** What the address leads to, and what needs to know the address. */
export function AppRouter() {
  useEffect(prefetchPages, []);
  return (
    // A page whose code is still on its way shows the splash, rather than leaving the old page as if nothing happened.
    <BrowserRouter>
      <OpenRouteListener />
      <SignedInServicesGate variant="router" />
      <OptionalPart>
        <Toaster />
        <ThemePreview />
      </OptionalPart>
      <RouteNavigationProvider>
        <AppRoutes />
      </RouteNavigationProvider>
    </BrowserRouter>
  );
}

/** By then the page itself has everything. */
const PREFETCH_DELAY_MS = 15_000;
const PREFETCHED: readonly PageName[] = ['TavrinePage', 'DMsPage', 'NotificationsPage', 'DiscoverPage', 'SettingsPage'];

/** The shells have all files on the device; a browser tab fetches the likely ones while the person looks around. */
function prefetchPages() {
  if (isNativePlatform() || isDesktopShell()) return undefined;
  const timer = setTimeout(() => {
    for (const name of PREFETCHED) PAGES[name].preload();
    ToasterView.preload();
  }, PREFETCH_DELAY_MS);
  return () => clearTimeout(timer);
}
