// The rooms on screen. What arrives in one of them is seen already, so it is no notification.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';

const open: string[] = [];
const changes = new Listeners();

/** Somebody may be looking at the page: it is in front, and has the keyboard. */
export const isPageInUse = (): boolean => document.visibilityState === 'visible' && document.hasFocus();

/** From now until the release, the room lies open and uncovered on the page. */
export function openRoom(key: string): Release {
  open.push(key);
  changes.notify();
  return () => {
    open.splice(open.indexOf(key), 1);
    changes.notify();
  };
}

/** None while nobody looks at the page. */
export const activeRooms = (): string[] => (isPageInUse() ? [...new Set(open)] : []);
export const isRoomActive = (key: string): boolean => activeRooms().includes(key);
export const onOpenRoomsChange = (listener: () => void): Release => changes.subscribe(listener);
