import { useEffect, useEffectEvent } from 'react';
import { useReadState, type ReadStateMap } from '#src/accounts/read-marks/read-state-context.ts';
import { isIos, isNativePlatform } from '#src/core/config/platform.ts';
import { dismissReadNotifications } from '#src/core/native/notification-service.ts';
import { dmReadKey, notificationRoomReadKey } from '#src/core/names/room-keys.ts';
import { isRecord } from '#src/core/shapes.ts';
import { onAppStateChange } from '#src/core/sync/app-state.ts';
import { activeRooms, isRoomActive, onOpenRoomsChange } from '#src/core/wire/active-rooms.ts';

/** The read mark changes many times while the user scrolls through a room. */
const PAUSE_MS = 400;

/** Closes notifications whose messages have been read, here or on another device. */
export function ReadMarkerDismissal() {
  const { readState } = useReadState();
  const dismiss = useEffectEvent(() => void dismissRead(readState));
  useEffect(() => {
    if (isIos()) return undefined;
    const timer = setTimeout(dismiss, PAUSE_MS);
    return () => clearTimeout(timer);
  }, [readState]);
  useEffect(() => {
    if (isIos()) return undefined;
    if (isNativePlatform()) return onAppStateChange((isActive) => isActive && dismiss());
    const dismissIfVisible = () => {
      if (document.visibilityState === 'visible') dismiss();
    };
    document.addEventListener('visibilitychange', dismissIfVisible);
    // Opening a room also closes notifications about reactions, which have no read mark.
    const stopWatchingRooms = onOpenRoomsChange(dismissIfVisible);
    return () => {
      document.removeEventListener('visibilitychange', dismissIfVisible);
      stopWatchingRooms();
    };
  }, []);
  return null;
}

async function dismissRead(readState: ReadStateMap): Promise<void> {
  if (isNativePlatform()) {
    const markers = Object.entries(readState)
      .filter(([key, secs]) => /^(?:dm|t2):|::/.test(key) && Number.isFinite(secs) && secs >= 1)
      .map(([room, secs]) => ({ room, ts: Math.floor(secs) }));
    return markers.length > 0 ? dismissReadNotifications(markers) : undefined;
  }
  try {
    const registration = await navigator.serviceWorker?.getRegistration();
    for (const notification of (await registration?.getNotifications()) ?? []) {
      if (isRead(notification.data, readState)) notification.close();
    }
  } catch {
    // The next change tries again.
  }
}

/** `data`: set by the page or the service worker when it showed the notification. */
function isRead(data: unknown, readState: ReadStateMap): boolean {
  const { newestMs, roomKey, url } = isRecord(data) ? data : {};
  // The worker couldn't decrypt this message and doesn't know its conversation. Any open conversation counts as having
  // read it.
  if (roomKey === '' && url === '/dm') return activeRooms().some((room) => room.startsWith(dmReadKey('')));
  const readKey = notificationRoomReadKey(roomKey);
  if (readKey === undefined || typeof newestMs !== 'number') return false;
  return isRoomActive(roomKey as string) || (readState[readKey] ?? -1) * 1000 >= newestMs;
}
