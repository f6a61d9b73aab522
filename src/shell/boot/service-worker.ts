// The service worker of the web build. The phone shells bring their files along and need none.
import { isNativePlatform } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { FORMER_SHELL_CACHE_PREFIX } from '#src/core/names/databases.ts';

const CLEAR_BADGE = { type: 'sarvik-clear-badge' };

export function startServiceWorker(): Release {
  // The file exists only in the built program.
  if (!import.meta.env.PROD || !('serviceWorker' in navigator)) return () => {};
  if (isNativePlatform()) {
    removeServiceWorkers().catch(() => {}); // The next start tries again.
    return () => {};
  }
  register().catch((error: unknown) => console.warn('[sw] registration failed:', error));
  return watchBadge();
}

async function register(): Promise<void> {
  const build = document.querySelector('meta[name="build"]')?.getAttribute('content');
  const address = build ? `/sw.js?v=${encodeURIComponent(build)}` : '/sw.js';
  await navigator.serviceWorker.register(address, { scope: '/', updateViaCache: 'none' });
}

async function removeServiceWorkers(): Promise<void> {
  for (const registration of await navigator.serviceWorker.getRegistrations()) await registration.unregister();
  for (const name of await caches.keys()) {
    if (name.startsWith(FORMER_SHELL_CACHE_PREFIX)) await caches.delete(name);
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
