import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { KeptLines } from '../text/room-lines.ts';

/** A window of the app, as the service worker sees it. */
export interface OpenPage {
  readonly visibilityState: DocumentVisibilityState;
  readonly focused: boolean;
  postMessage(message: unknown, transfer: Transferable[]): void;
}

/** The service worker's environment. */
export interface NotifierScope {
  readonly registration: Pick<ServiceWorkerRegistration, 'getNotifications' | 'showNotification'>;
  readonly openPages: () => Promise<readonly OpenPage[]>;
}

export interface PushedEvent {
  readonly event: NostrEvent;
  /** Where the push service received the event. */
  readonly relay?: string;
}

/** The `data` of our notifications. */
export interface NotificationData extends KeptLines {
  /** Opened by a click. */
  readonly url: string;
  /** Pages use these to close the notification once the room has been read. */
  readonly roomKey: string;
  readonly newestMs: number;
}
