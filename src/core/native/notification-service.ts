// The Android shell's background service, which watches relays while the app is closed.
import { isAndroid } from '../config/platform.ts';
import { normalizeRelayUrl } from '../config/relay-url.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import { dropped, list, number, object, text, valueOf } from '../shapes.ts';
import { nativePlugin } from './native-plugin.ts';

export const NOTIFICATION_PLUGIN = 'SarvikNotification';

/** Up to when a room has been read, in seconds. */
export interface ReadMarker {
  readonly room: string;
  readonly ts: number;
}

const service = nativePlugin<{
  getDmCoverage(): Promise<{ relays?: Readonly<Record<string, unknown>> }>;
  isIgnoringBatteryOptimizations(): Promise<{ ignoring: boolean }>;
  requestIgnoreBatteryOptimizations(): Promise<void>;
  setActiveRooms(rooms: { roomKeys: readonly string[] }): Promise<void>;
  drainReadMarkers(): Promise<{ markers?: unknown }>;
  dismissRead(read: { markers: readonly ReadMarker[] }): Promise<void>;
}>(NOTIFICATION_PLUGIN);

const readMarker = object({ room: text, ts: number });

/** By relay, since when the service has watched it for direct messages, in milliseconds. */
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
    // Without an answer nothing counts as covered, so the page reads everything itself.
  }
  return coverage;
}

/** Whether Android lets the service run at any time; true where nothing restricts it. */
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

/** The service doesn't notify for rooms that are on screen. */
export async function setNativeActiveRooms(roomKeys: readonly string[]): Promise<void> {
  try {
    await service.setActiveRooms({ roomKeys });
  } catch (error) {
    console.warn('[active-room] setActiveRooms failed:', error);
  }
}

/** The rooms whose notifications were read or dismissed on the phone since the last call. */
export async function drainNativeReadMarkers(): Promise<readonly ReadMarker[]> {
  try {
    const { markers } = await service.drainReadMarkers();
    return valueOf(list(dropped(readMarker)), markers)?.flatMap((marker) => marker ?? []) ?? [];
  } catch {
    return []; // The service keeps them for the next call.
  }
}

/** Dismisses the phone's notifications for what was read here. */
export async function dismissReadNotifications(markers: readonly ReadMarker[]): Promise<void> {
  await service.dismissRead({ markers }).catch(() => {}); // The next call includes them.
}
