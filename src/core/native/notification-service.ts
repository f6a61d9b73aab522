// The background service of the Android shell, which watches relays while the program is closed.
import { isAndroid } from '../config/platform.ts';
import { normalizeRelayUrl } from '../config/relay-url.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import { nativePlugin } from './native-plugin.ts';

export const NOTIFICATION_PLUGIN = 'SarvikNotification';

const service = nativePlugin<{
  getDmCoverage(): Promise<{ relays?: Readonly<Record<string, unknown>> }>;
  isIgnoringBatteryOptimizations(): Promise<{ ignoring: boolean }>;
  requestIgnoreBatteryOptimizations(): Promise<void>;
}>(NOTIFICATION_PLUGIN);

/** Since when, in milliseconds, the service has watched each relay for direct messages. */
export async function getNativeDmCoverage(): Promise<Map<RelayUrl, number>> {
  const coverage = new Map<RelayUrl, number>();
  if (!isAndroid()) return coverage;
  try {
    const { relays } = await service.getDmCoverage();
    for (const [address, sinceMs] of Object.entries(relays ?? {})) {
      const url = normalizeRelayUrl(address);
      if (url && typeof sinceMs === 'number' && Number.isFinite(sinceMs) && sinceMs > 0) coverage.set(url, sinceMs);
    }
  } catch {
    // A service that does not answer covers nothing, so the page reads everything itself.
  }
  return coverage;
}

/** Whether Android lets the service run at any time; true where nothing limits it. */
export async function isBatteryExempt(): Promise<boolean> {
  if (!isAndroid()) return true;
  try {
    return (await service.isIgnoringBatteryOptimizations()).ignoring;
  } catch {
    return true;
  }
}

export async function requestBatteryExemption(): Promise<void> {
  if (!isAndroid()) return;
  try {
    await service.requestIgnoreBatteryOptimizations();
  } catch (error) {
    console.warn('[native-notif] Failed to request battery optimization exemption:', error);
  }
}
