// The Android app's own service, which watches the relays and notifies while the app is closed.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { nativePlugin } from '#src/core/native/native-plugin.ts';
import { NOTIFICATION_PLUGIN } from '#src/core/native/notification-service.ts';
import type { NativeChannel, NativeHealth } from '../settings/native-notifications.ts';
import type { NativeNotificationConfig } from './types.ts';

export const notificationService = nativePlugin<{
  checkPermission(): Promise<{ readonly granted: boolean }>;
  /** Resolves after the user has answered the system's prompt. */
  requestPermission(): Promise<{ readonly granted: boolean }>;
  /** Settles when the service has accepted it. For parts that aren't ready, the service keeps what it had. */
  configure(config: NativeNotificationConfig): Promise<void>;
  getHealth(): Promise<NativeHealth>;
  openNotificationSettings(options: { readonly channel?: NativeChannel }): Promise<void>;
  submitAuth(answer: { readonly relayUrl: string; readonly event: NostrEvent }): Promise<void>;
}>(NOTIFICATION_PLUGIN);
