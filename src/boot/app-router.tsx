'use no memo';

import { BrowserRouter } from '#src/shell/routes/router.tsx';
import { OptionalPart } from '#src/shell/ui/parts/optional-part.tsx';
import { Toaster } from '#src/shell/ui/toasts/toaster.tsx';
import { AppRoutes } from './app-routes.tsx';
import { OpenRouteListener } from './open-route-listener.tsx';
import { RouteNavigationProvider } from './route-navigation-provider.tsx';
import { SignedInServicesGate } from './signed-in-gates.tsx';
import { ThemePreview } from './theme-preview-place.tsx';
import { UpdateNotices } from './update-notices.tsx';

/** The page for the current address, and everything that needs the router. */
export function AppRouter() {
  return (
    // While a page's code is loading, the splash is shown instead of the old page, so that the user sees a reaction.
    <BrowserRouter>
      <OpenRouteListener />
      <SignedInServicesGate variant="router" />
      <OptionalPart>
        <Toaster />
        <ThemePreview />
      </OptionalPart>
      <UpdateNotices />
      <RouteNavigationProvider>
        <AppRoutes />
      </RouteNavigationProvider>
    </BrowserRouter>
  );
}
