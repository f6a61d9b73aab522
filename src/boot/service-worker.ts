// The service worker of the web build keeps the program on the device; src/sw.worker.ts is where it begins. The phone
// shells bring their files along and need none.
import { every } from '#src/core/clock.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { SHELL_CACHE_PREFIX } from '#src/core/names/databases.ts';
import { runningBuildLock } from '#src/core/names/locks.ts';
import { holdTabLock } from '#src/core/publish/tab-locks.ts';
import { onBootSettled } from '#src/core/sync/boot-settled.ts';
import { getEffectiveLocale, subscribeLocale } from '#src/i18n/locale-choice.ts';

const CLEAR_BADGE = { type: 'sarvik-clear-badge' };
/** Browsers look for a new worker when a page opens, but some pages stay open for weeks. */
const UPDATE_CHECK_MS = 60 * 60_000;

export function startServiceWorker(): Release {
  // The file exists only in the built program.
  if (!import.meta.env.PROD || !('serviceWorker' in navigator)) return () => {};
  if (isNativePlatform()) {
    removeServiceWorkers().catch(() => {}); // The next start tries again.
    return () => {};
  }
  const build = document.querySelector('meta[name="build"]')?.getAttribute('content') ?? '';
  const registerBuild = () => {
    register(build).catch((error: unknown) => console.warn('[sw] registration failed:', error));
  };
  const releases: Release[] = [
    // The first visit loads everything a second time, so the conversation goes first.
    onBootSettled(registerBuild),
    subscribeLocale(registerBuild),
    every(UPDATE_CHECK_MS, () => void checkForUpdate()),
    watchBadge(),
  ];
  // Until then the worker keeps the files of this build, whatever the server has.
  const pageEnds = new Promise<void>((resolve) => releases.push(resolve));
  holdTabLock(runningBuildLock(build), pageEnds);
  return () => releases.forEach((release) => release());
}

async function register(build: string): Promise<void> {
  // The worker keeps the texts of one language.
  const facts = new URLSearchParams({ ...(build && { v: build }), language: getEffectiveLocale() });
  await navigator.serviceWorker.register(`/sw.js?${facts}`, { scope: '/', updateViaCache: 'none' });
  await checkForUpdate();
}

/** A new build is fetched whole while this page goes on with its own. It shows when the page is next opened. */
async function checkForUpdate(): Promise<void> {
  try {
    await (await navigator.serviceWorker.getRegistration())?.update();
  } catch {
    // Without a network there is nothing new, and a build that does not come whole is asked for again.
  }
}

async function removeServiceWorkers(): Promise<void> {
  for (const registration of await navigator.serviceWorker.getRegistrations()) await registration.unregister();
  for (const name of await caches.keys()) {
    if (name.startsWith(SHELL_CACHE_PREFIX)) await caches.delete(name);
  }
}

/** Whoever looks at the program needs no number on its icon. */
function watchBadge(): Release {
  const clear = () => {
    if (document.visibilityState === 'visible') clearBadge().catch(() => {}); // The number stays until the next look.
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
