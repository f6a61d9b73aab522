import type { PushPrefs } from '#src/core/config/app-config.ts';

/** How the background service of the Android app is doing, as it says. Times are milliseconds; 0 stands for never. */
export interface NativeHealth {
  readonly serviceRunning: boolean;
  readonly configEnabled: boolean;
  readonly configRevision: unknown;
  readonly loadedConfigRevision: unknown;
  readonly postNotificationsGranted: boolean;
  readonly notificationsEnabled: boolean;
  /** From 0 to 5: 0 blocks a channel, 4 is high. */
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

/** A part of the system's settings. */
export type NativeChannel = 'messages' | 'calls' | 'service';

export interface NativeNotifications {
  /** The program runs on Android. */
  readonly supported: boolean;
  readonly enabled: boolean;
  readonly busy: boolean;
  readonly prefs: PushPrefs;
  readonly health?: NativeHealth | undefined;
  readonly refreshHealth: () => Promise<void>;
  /** The app's own without a channel. */
  readonly openSettings: (channel?: NativeChannel) => Promise<void>;
  readonly enable: () => Promise<void>;
  readonly disable: () => Promise<void>;
  readonly setPrefs: (prefs: PushPrefs) => Promise<void>;
}
