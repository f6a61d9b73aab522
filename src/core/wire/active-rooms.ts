// The rooms on the screen. Messages that arrive in one of them are seen immediately, so they cause no notification.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';

const open: string[] = [];
const changes = new Listeners();

/** Whether the user may be looking at the page: it is in front and has the keyboard focus. */
export const isPageInUse = (): boolean => document.visibilityState === 'visible' && document.hasFocus();

/** Until the release, the room counts as open and visible on the page. */
export function openRoom(key: string): Release {
  open.push(key);
  changes.notify();
  return () => {
    open.splice(open.indexOf(key), 1);
    changes.notify();
  };
}

/** Empty while the page isn't in use. */
export const activeRooms = (): string[] => (isPageInUse() ? [...new Set(open)] : []);
export const isRoomActive = (key: string): boolean => activeRooms().includes(key);
export const onOpenRoomsChange = (listener: () => void): Release => changes.subscribe(listener);
