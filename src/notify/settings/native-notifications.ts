import type { PushPrefs } from '#src/core/config/app-config.ts';

/** State of the Android app's background service, as it reports it. Times are in milliseconds; 0 means never. */
export interface NativeHealth {
  readonly serviceRunning: boolean;
  readonly configEnabled: boolean;
  readonly configRevision: unknown;
  readonly loadedConfigRevision: unknown;
  readonly postNotificationsGranted: boolean;
  readonly notificationsEnabled: boolean;
  /** From 0 (blocked) to 5. 4 is "high". */
  readonly messageChannelImportance: number;
  readonly callChannelImportance: number;
  readonly serviceChannelImportance: number;
  readonly socketOpenCount: number;
  readonly socketTotalCount: number;
  readonly relayWatchCount: number;
  readonly groupWatchCount: number;
  readonly dmPeerWatchCount: number;
  readonly tavrineStreamWatchCount: number;
  readonly signerStatus: string;
  readonly authStatus: string;
  readonly lastConfigAt?: number;
  readonly lastSignAt?: number;
  readonly lastAuthAt?: number;
  readonly lastEventAt?: number;
  readonly lastPresentedAt?: number;
  readonly lastErrorAt?: number;
  readonly activeNotificationCount: number;
  readonly lastError?: string;
}

/** A notification channel of the Android app. */
export type NativeChannel = 'messages' | 'calls' | 'service';

export interface NativeNotifications {
  /** Whether this is the Android app. */
  readonly supported: boolean;
  readonly enabled: boolean;
  readonly busy: boolean;
  readonly prefs: PushPrefs;
  readonly health?: NativeHealth | undefined;
  readonly refreshHealth: () => Promise<void>;
  /** Opens the app's own settings if no channel is given. */
  readonly openSettings: (channel?: NativeChannel) => Promise<void>;
  readonly enable: () => Promise<void>;
  readonly disable: () => Promise<void>;
  readonly setPrefs: (prefs: PushPrefs) => Promise<void>;
}
