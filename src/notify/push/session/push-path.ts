import type { PushPrefs } from '#src/core/config/app-config.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { MediaPolicy } from '#src/core/media/media-policy.ts';
import type { NotificationConfig } from '../../config/types.ts';
import type { PushTarget } from '../sync/types.ts';

/** All that a session follows. */
export interface PushInputs {
  readonly config: NotificationConfig;
  readonly prefs: PushPrefs;
  readonly mutedWords: readonly string[];
  readonly mediaPolicy: MediaPolicy;
  readonly profileRelays: readonly RelayUrl[];
  /** The interface's, with its region. */
  readonly locale: string;
}

export interface PushPermission {
  readonly permission: NotificationPermission;
  /** The device is registered, as far as it knows. */
  readonly isSubscribed: boolean;
}

/** What differs between push of the browser, of a program around the page, and of Apple. */
export interface PushPath {
  /** Marks its lines on the console. */
  readonly tag: '[push]' | '[ios-push]';
  /** Everything that a sync needs. Fails with a text for the person. */
  prepare(): Promise<PushTarget>;
  readPermission(): Promise<PushPermission>;
  /** Called in the person's own click, before anything else is waited for. */
  subscribe?(): Promise<PushSubscription>;

  /** As the console calls what `collectConfig` collects. */
  readonly configName: 'worker config' | 'the extension config';
  /** It holds keys outside the browser's own stores, so it goes as soon as nothing may notify. */
  readonly clearsConfigWhenOff?: true;
  /** Whether enough is known for whoever notifies while the page is closed. */
  isConfigReady(config: NotificationConfig): boolean;
  /** Collects what that one has to know. Only the function that it returns writes it. */
  collectConfig(inputs: PushInputs): Promise<() => Promise<void>>;
  clearConfig(): Promise<void>;
  /** What to tell the person when that can't be written; without it a later change tries again. */
  describeConfigFailure?(error: unknown): string;

  /** From now on nothing notifies, whether the backend can be told or not. */
  silence(): Promise<void>;
  /** Calls back when something outside the page may have changed the permission or the registration. */
  watch(onChange: (change: 'look' | 'register') => void): Release;
}
