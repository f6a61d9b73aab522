// Whether the service of the Android app is to run on this device: as the person wishes, and as the system allows.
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

/** Wanted until somebody says otherwise. */
export const readNativeNotificationIntent = (): boolean => (readLocal(NATIVE_INTENT_KEY) ?? 'true') === 'true';
export const writeNativeNotificationIntent = (isOn: boolean): void => void writeLocal(NATIVE_INTENT_KEY, String(isOn));

export const getNativeEnablement = (): NativeEnablement => enablement;
export const onNativeEnablementChange = (listener: () => void): Release => changes.subscribe(listener);

export function setNativeEnablement(next: NativeEnablement): void {
  if (next === enablement) return;
  enablement = next;
  changes.notify();
}

/** Asks for the permission. Resolves to whether it was given; without an answer it fails. */
export async function requestNativeNotifications(): Promise<boolean> {
  if (!isAndroid()) return false;
  const { granted } = await notificationService.requestPermission();
  if (granted) writeNativeNotificationIntent(true);
  setNativeEnablement(granted ? 'enabled' : 'disabled');
  return granted;
}

/** Finds out how it stands, until that is known. */
export function watchNativePermission(): Release {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isEnded = false;
  const check = async () => {
    if (isEnded || enablement !== 'unknown') return;
    if (!readNativeNotificationIntent()) return setNativeEnablement('disabled');
    try {
      const { granted } = await notificationService.checkPermission();
      // Somebody may have been asked meanwhile.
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
