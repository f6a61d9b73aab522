// Whether the Android app's service may run on this device: depends on the user's choice and the system's permission.
import { isAndroid } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { NATIVE_INTENT_KEY } from '#src/core/names/storage-keys.ts';
import { Listeners } from '#src/core/listeners.ts';
import { notificationService } from './service-plugin.ts';

export type NativeEnablement = 'unknown' | 'enabled' | 'disabled';

const RETRY_MS = 5_000;

let enablement: NativeEnablement = 'unknown';
const changes = new Listeners();

/** True unless the user has disabled it. */
export const readNativeNotificationIntent = (): boolean => (readLocal(NATIVE_INTENT_KEY) ?? 'true') === 'true';
export const writeNativeNotificationIntent = (isOn: boolean): void => void writeLocal(NATIVE_INTENT_KEY, String(isOn));

export const getNativeEnablement = (): NativeEnablement => enablement;
export const onNativeEnablementChange = (listener: () => void): Release => changes.subscribe(listener);

export function setNativeEnablement(next: NativeEnablement): void {
  if (next === enablement) return;
  enablement = next;
  changes.notify();
}

/** Asks for the permission. Resolves to whether it was granted; rejects without an answer. */
export async function requestNativeNotifications(): Promise<boolean> {
  if (!isAndroid()) return false;
  const { granted } = await notificationService.requestPermission();
  if (granted) writeNativeNotificationIntent(true);
  setNativeEnablement(granted ? 'enabled' : 'disabled');
  return granted;
}

/** Checks the permission until its state is known. */
export function watchNativePermission(): Release {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isEnded = false;
  const check = async () => {
    if (isEnded || enablement !== 'unknown') return;
    if (!readNativeNotificationIntent()) return setNativeEnablement('disabled');
    try {
      const { granted } = await notificationService.checkPermission();
      // The user may have answered a prompt meanwhile.
      if (getNativeEnablement() === 'unknown') setNativeEnablement(granted ? 'enabled' : 'disabled');
    } catch {
      if (!isEnded) timer = setTimeout(() => void check(), RETRY_MS);
    }
  };
  void check();
  return () => {
    isEnded = true;
    clearTimeout(timer);
  };
}
