import { BrowserRouter } from '#src/shell/routes/router.tsx';
import { OptionalPart } from '#src/shell/ui/parts/optional-part.tsx';
import { Toaster } from '#src/shell/ui/toasts/toaster.tsx';
import { AppRoutes } from './app-routes.tsx';
import { OpenRouteListener } from './open-route-listener.tsx';
import { RouteNavigationProvider } from './route-navigation-provider.tsx';
import { SignedInServicesGate } from './signed-in-gates.tsx';
import { ThemePreview } from './theme-preview-place.tsx';
import { UpdateNotices } from './update-notices.tsx';

/** What the address leads to, and what needs to know the address. */
export function AppRouter() {
  return (
    // A page whose code is still on its way shows the splash, rather than leaving the old page as if nothing happened.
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
