import { createRoot } from 'react-dom/client';
import { hasStoredLogin } from '#src/accounts/login/login-storage.ts';
import { PUBLIC_WEB_ORIGIN } from '#src/core/config/web-origin.ts';
import { perfMark } from '#src/core/debug/performance-timeline.ts';
import { registerDesktopDeepLinkHost, signalDesktopWebReady } from '#src/core/desktop/desktop-window.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { loadCatalog } from '#src/i18n/catalogs.ts';
import { getEffectiveLocale } from '#src/i18n/locale-choice.ts';
import { finishOwedWipe } from '#src/onboarding/logout/owed-wipe.ts';
import { ErrorBoundary } from '#src/shell/ui/error-boundary.tsx';
import { clearChunkReloadFlag } from '#src/shell/ui/stale-build.ts';
import { completeAbortSignals } from './abort-signals.ts';
import { AppRoot } from './app-root.tsx';
import { MainLayout } from './app-routes.tsx';
import { renameLegacyDatabases } from './former-databases.ts';
import { SignedOutScreen } from './home-redirect.tsx';
import { startDatabaseServices, startProgramServices } from './program-services.ts';
import { CommunityEntry } from './route-guards.tsx';
import { preloadAccountServices } from './signed-in-gates.tsx';

/** From the splash of the page to the first screen. */
export async function startProgram(): Promise<void> {
  completeAbortSignals();
  await finishOwedWipe();
  startProgramServices();
  if (hasStoredLogin()) {
    MainLayout.preload();
    CommunityEntry.preload();
    preloadAccountServices();
  } else {
    SignedOutScreen.preload();
  }
  // Without the texts of its language the interface would be empty; should they not come, it speaks English.
  await Promise.allSettled([renameLegacyDatabases(), loadCatalog(getEffectiveLocale())]);
  startDatabaseServices();
  startApp();
}

function startApp(): void {
  const root = document.getElementById('root');
  if (!root) throw new Error('index.html has no #root');
  perfMark('render');
  createRoot(root).render(
    <ErrorBoundary>
      <AppRoot />
    </ErrorBoundary>,
  );
  signalDesktopWebReady();
  const site = parseUrl(PUBLIC_WEB_ORIGIN);
  if (site) registerDesktopDeepLinkHost(site.hostname);
  perfMark('mounted');
  requestAnimationFrame(() => {
    clearChunkReloadFlag();
    // It was the ground of the splash. From now on the styles paint the page, and they follow a change of the theme.
    document.documentElement.style.removeProperty('background-color');
  });
}
