// The Android app's own service, which watches the relays and notifies while the app is closed.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { nativePlugin } from '#src/core/native/native-plugin.ts';
import { NOTIFICATION_PLUGIN } from '#src/core/native/notification-service.ts';
import type { NativeChannel, NativeHealth } from '../settings/native-notifications.ts';
import type { NativeNotificationConfig } from './types.ts';

export const notificationService = nativePlugin<{
  checkPermission(): Promise<{ readonly granted: boolean }>;
  /** After the system has asked the person. */
  requestPermission(): Promise<{ readonly granted: boolean }>;
  /** Settles once the service has taken it. What is not ready in it stays as the service knows it. */
  configure(config: NativeNotificationConfig): Promise<void>;
  getHealth(): Promise<NativeHealth>;
  openNotificationSettings(options: { readonly channel?: NativeChannel }): Promise<void>;
  submitAuth(answer: { readonly relayUrl: string; readonly event: NostrEvent }): Promise<void>;
}>(NOTIFICATION_PLUGIN);
