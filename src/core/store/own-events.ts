import { lazyModule } from '../waves.ts';

const loadPushState = lazyModule('following', () => import('./push-state.ts'));

/** Keeps the service worker from notifying about what this account has published itself. */
export async function recordOwnEventId(id: string): Promise<void> {
  try {
    await (await loadPushState()).recordOwnEventId(id);
  } catch {
    // At worst the person is notified once about an event of their own.
  }
}
