// Exchanges read marks and the rooms on screen with the phone apps.
import { useEffect, useEffectEvent } from 'react';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { every } from '#src/core/clock.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { notificationRoomReadKey } from '#src/core/names/room-keys.ts';
import { setIosActiveRoute } from '#src/core/native/ios-push.ts';
import { drainNativeReadMarkers, setNativeActiveRooms } from '#src/core/native/notification-service.ts';
import { onAppStateChange } from '#src/core/sync/app-state.ts';
import { activeRooms, onOpenRoomsChange } from '#src/core/wire/active-rooms.ts';
import { useLocation } from '#src/shell/routes/router.tsx';

/** Repeated, because Android's background service forgets the rooms on screen if the page stops reporting. */
const REPORT_MS = 10_000;

/** Marks as read what the user has read or dismissed in Android's notifications. */
export function AndroidReadMarkerDrain() {
  const { markRead } = useReadState();
  const drain = useEffectEvent(async () => {
    for (const { room, ts } of await drainNativeReadMarkers()) {
      const key = notificationRoomReadKey(room);
      if (key && ts >= 1) markRead(key, Math.floor(ts));
    }
  });
  useEffect(() => {
    if (!isAndroid()) return undefined;
    void drain();
    return onAppStateChange((isActive) => isActive && void drain());
  }, []);
  return null;
}

/** Tells the phone which rooms are on screen, so that it doesn't notify about them. */
export function RoomsOnScreen() {
  const { pathname } = useLocation();
  useEffect(() => void setIosActiveRoute(pathname), [pathname]);
  useEffect(() => (isAndroid() ? reportActiveRooms() : undefined), []);
  return null;
}

function reportActiveRooms(): Release {
  const report = () => void setNativeActiveRooms(activeRooms());
  report();
  const releases = [every(REPORT_MS, report), onOpenRoomsChange(report)];
  document.addEventListener('visibilitychange', report);
  window.addEventListener('focus', report);
  window.addEventListener('blur', report);
  return () => {
    for (const release of releases) release();
    document.removeEventListener('visibilitychange', report);
    window.removeEventListener('focus', report);
    window.removeEventListener('blur', report);
    void setNativeActiveRooms([]);
  };
}
