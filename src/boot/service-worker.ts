// The service worker of the web build stores the app on the device; its entry point is src/sw.worker.ts. The phone
// shells include the files and need no worker.
import { every } from '#src/core/clock.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { SHELL_CACHE_PREFIX } from '#src/core/names/databases.ts';
import { runningBuildLock } from '#src/core/names/locks.ts';
import { holdTabLock } from '#src/core/publish/tab-locks.ts';
import { onBootSettled } from '#src/core/sync/boot-settled.ts';
import { getEffectiveLocale, subscribeLocale } from '#src/i18n/locale-choice.ts';

const CLEAR_BADGE = { type: 'sarvik-clear-badge' };
/** Browsers check for a new worker when a page opens, but some pages stay open for weeks. */
const UPDATE_CHECK_MS = 60 * 60_000;

export function startServiceWorker(): Release {
  // The file only exists in builds.
  if (!import.meta.env.PROD || !('serviceWorker' in navigator)) return () => {};
  if (isNativePlatform()) {
    removeServiceWorkers().catch(() => {}); // The next start of the app tries again.
    return () => {};
  }
  const build = document.querySelector('meta[name="build"]')?.getAttribute('content') ?? '';
  const registerBuild = () => {
    register(build).catch((error: unknown) => console.warn('[sw] registration failed:', error));
  };
  const releases: Release[] = [
    // On the first visit, the worker downloads everything a second time, so it waits for the conversation.
    onBootSettled(registerBuild),
    subscribeLocale(registerBuild),
    every(UPDATE_CHECK_MS, () => void checkForUpdate()),
    watchBadge(),
  ];
  // As long as this lock is held, the worker keeps the files of this build, whatever is on the server.
  const pageEnds = new Promise<void>((resolve) => releases.push(resolve));
  holdTabLock(runningBuildLock(build), pageEnds);
  return () => releases.forEach((release) => release());
}

async function register(build: string): Promise<void> {
  // The worker stores the texts of one language.
  const facts = new URLSearchParams({ ...(build && { v: build }), language: getEffectiveLocale() });
  await navigator.serviceWorker.register(`/sw.js?${facts}`, { scope: '/', updateViaCache: 'none' });
  await checkForUpdate();
}

/**
 * A new build is fetched completely while this page continues with its own. It is used when the page is next opened.
 */
async function checkForUpdate(): Promise<void> {
  try {
    await (await navigator.serviceWorker.getRegistration())?.update();
  } catch {
    // Offline there is nothing new, and an incomplete build is fetched again later.
  }
}

async function removeServiceWorkers(): Promise<void> {
  for (const registration of await navigator.serviceWorker.getRegistrations()) await registration.unregister();
  for (const name of await caches.keys()) {
    if (name.startsWith(SHELL_CACHE_PREFIX)) await caches.delete(name);
  }
}

/** No badge is needed on the app's icon while the user is looking at the app. */
function watchBadge(): Release {
  const clear = () => {
    if (document.visibilityState === 'visible') clearBadge().catch(() => {}); // Tried again the next time.
  };
  clear();
  document.addEventListener('visibilitychange', clear);
  return () => document.removeEventListener('visibilitychange', clear);
}

async function clearBadge(): Promise<void> {
  const cleared = navigator.clearAppBadge?.();
  const worker = navigator.serviceWorker.controller ?? (await navigator.serviceWorker.ready).active;
  worker?.postMessage(CLEAR_BADGE);
  await cleared;
}
