import { lazyModule } from '../waves.ts';

const loadPushState = lazyModule('following', () => import('./push-state.ts'));

/** Keeps the service worker from notifying about events that this account has published itself. */
export async function recordOwnEventId(id: string): Promise<void> {
  try {
    await (await loadPushState()).recordOwnEventId(id);
  } catch {
    // At worst the user gets one notification about their own event.
  }
}
