// The state of the Android app's service. It is polled while the app may be visible.
import { every } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { setIdleEnabled } from '#src/core/sync/idle.ts';
import type { NativeHealth } from '../settings/native-notifications.ts';
import { notificationService } from './service-plugin.ts';

const PAUSE_MS = 15_000;

let health: NativeHealth | undefined;
const changes = new Listeners();

export const getNativeHealth = (): NativeHealth | undefined => health;
export const onNativeHealthChange = (listener: () => void): Release => changes.subscribe(listener);

export async function readNativeHealth(): Promise<void> {
  try {
    health = await notificationService.getHealth();
  } catch {
    return; // Keep the last known state.
  }
  setIdleEnabled(health.serviceRunning && health.configEnabled);
  changes.notify();
}

export function watchNativeHealth(): Release {
  const read = () => {
    if (document.visibilityState === 'visible') void readNativeHealth();
  };
  void readNativeHealth();
  const stop = every(PAUSE_MS, read);
  document.addEventListener('visibilitychange', read);
  return () => {
    stop();
    document.removeEventListener('visibilitychange', read);
  };
}
