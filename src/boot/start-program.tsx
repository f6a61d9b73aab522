import { createRoot } from 'react-dom/client';
import { hasStoredLogin } from '#src/accounts/login/login-storage.ts';
import { sleep } from '#src/core/clock.ts';
import { PUBLIC_WEB_ORIGIN } from '#src/core/config/web-origin.ts';
import { perfMark } from '#src/core/debug/performance-timeline.ts';
import { registerDesktopDeepLinkHost, signalDesktopWebReady } from '#src/core/desktop/desktop-window.ts';
import { loadShellDatabase } from '#src/core/store/local-db.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { loadFirstTexts } from '#src/i18n/catalogs.ts';
import { getEffectiveLocale } from '#src/i18n/locale-choice.ts';
import { removeLeftAccounts } from '#src/onboarding/logout/remove-left-accounts.ts';
import { finishOwedWipe } from '#src/onboarding/logout/owed-wipe.ts';
import { preloadSwipePane } from '#src/shell/gestures/swipe-rail-pane.tsx';
import { ErrorBoundary } from '#src/shell/ui/parts/error-boundary.tsx';
import { clearChunkReloadFlag } from '#src/shell/ui/parts/stale-build.ts';
import { completeAbortSignals } from './abort-signals.ts';
import { AppRoot } from './app-root.tsx';
import { MainLayout } from './app-routes.tsx';
import { renameLegacyDatabases } from './former-databases.ts';
import { SignedOutScreen } from './home-redirect.tsx';
import { PAGES } from '#src/layout/pages.ts';
import { signalPhoneReady } from './phone-requests.ts';
import { startDatabaseServices, startProgramServices } from './program-services.ts';
import { CommunityEntry } from './route-guards.tsx';

/** After this time, the interface starts in English until the texts of its language are loaded. */
const MAX_TEXTS_MS = 5_000;
/** How long the splash stays at most; then the page starts with what is loaded. */
const MAX_SPLASH_MS = 400;
/** Longer, because the conversation can already be read on the last screen, and a half-rendered page would be worse. */
const MAX_LAST_SCREEN_MS = 10_000;

/** From the splash to the first screen. */
export async function startProgram(): Promise<void> {
  completeAbortSignals();
  await loadShellDatabase();
  await finishOwedWipe();
  startProgramServices();
  const databasesMoved = renameLegacyDatabases().then(removeLeftAccounts);
  const isReady = hasStoredLogin() ? prepareSignedIn(databasesMoved) : SignedOutScreen.whenLoaded();
  const haveTexts = Promise.race([loadFirstTexts(getEffectiveLocale()), sleep(MAX_TEXTS_MS)]);
  await Promise.allSettled([databasesMoved, haveTexts]);
  startDatabaseServices();
  // Rendering everything at once is faster than several renders that each add a little.
  await Promise.race([isReady, sleep(MAX_SPLASH_MS)]);
  if (document.getElementById('last-screen')) await Promise.race([isReady, sleep(MAX_LAST_SCREEN_MS)]);
  startApp();
}

/** Loads the page that the address most likely leads to, and the data that the device has for it. */
async function prepareSignedIn(databasesMoved: Promise<void>): Promise<void> {
  MainLayout.preload();
  CommunityEntry.preload();
  PAGES.TavrinePage.preload();
  preloadSwipePane();
  try {
    const [{ prepareCommunityPage }, { LoginArea }] = await Promise.all([
      import('#src/layout/community-page.tsx'),
      import('#src/layout/main-layout.tsx'),
    ]);
    LoginArea.preload();
    await databasesMoved;
    await prepareCommunityPage(location.pathname);
  } catch {
    // Code that needs them loads them again.
  }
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
  signalPhoneReady();
  const site = parseUrl(PUBLIC_WEB_ORIGIN);
  if (site) registerDesktopDeepLinkHost(site.hostname);
  perfMark('mounted');
  requestAnimationFrame(() => {
    clearChunkReloadFlag();
    // This was the splash's background. From now on the styles apply, which follow changes of the theme.
    document.documentElement.style.removeProperty('background-color');
  });
}
