import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { KeptLines } from '../text/room-lines.ts';

/** A window of the program, as the service worker sees it. */
export interface OpenPage {
  readonly visibilityState: DocumentVisibilityState;
  readonly focused: boolean;
  postMessage(message: unknown, transfer: Transferable[]): void;
}

/** The worker's surroundings. */
export interface NotifierScope {
  readonly registration: Pick<ServiceWorkerRegistration, 'getNotifications' | 'showNotification'>;
  readonly openPages: () => Promise<readonly OpenPage[]>;
}

export interface PushedEvent {
  readonly event: NostrEvent;
  /** Where the push service has it from. */
  readonly relay?: string;
}

/** What a notification of ours carries along. */
export interface NotificationData extends KeptLines {
  /** The page that a click opens. */
  readonly url: string;
  /** With these a page closes it once the room has been read. */
  readonly roomKey: string;
  readonly newestMs: number;
}
