import type { PushPrefs } from '#src/core/config/app-config.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { MediaPolicy } from '#src/core/media/media-policy.ts';
import type { NotificationConfig } from '../../config/types.ts';
import type { PushTarget } from '../sync/types.ts';

/** All data that a push session depends on. */
export interface PushInputs {
  readonly config: NotificationConfig;
  readonly prefs: PushPrefs;
  readonly mutedWords: readonly string[];
  readonly mediaPolicy: MediaPolicy;
  readonly profileRelays: readonly RelayUrl[];
  /** The UI's locale, with its region. */
  readonly locale: string;
}

export interface PushPermission {
  readonly permission: NotificationPermission;
  /** Whether the device is registered, as far as it knows. */
  readonly isSubscribed: boolean;
}

/** The differences between push through the browser, an embedding app, and Apple. */
export interface PushPath {
  /** The prefix of its console messages. */
  readonly tag: '[push]' | '[ios-push]';
  /** Prepares everything that a sync needs. Rejects with a message for the user. */
  prepare(): Promise<PushTarget>;
  readPermission(): Promise<PushPermission>;
  /** Must be called in the user's own click, before anything is awaited. */
  subscribe?(): Promise<PushSubscription>;

  /** The name of the collected configuration in console messages. */
  readonly configName: 'worker config' | 'the extension config';
  /**
   * The configuration contains keys and is stored outside the browser, so it is deleted as soon as notifications are
   * off.
   */
  readonly clearsConfigWhenOff?: true;
  /** Whether enough is known for the notifier that works while the page is closed. */
  isConfigReady(config: NotificationConfig): boolean;
  /** Collects that notifier's configuration. Only the returned function writes it. */
  collectConfig(inputs: PushInputs): Promise<() => Promise<void>>;
  clearConfig(): Promise<void>;
  /** The message for the user when writing fails. Without it, a later change tries again silently. */
  describeConfigFailure?(error: unknown): string;

  /** Stops all notifications, even if the backend can't be reached. */
  silence(): Promise<void>;
  /** Notifies when something outside the page may have changed the permission or the registration. */
  watch(onChange: (change: 'look' | 'register') => void): Release;
}
