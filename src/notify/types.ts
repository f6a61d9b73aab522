/** Why a device can't receive push notifications. */
export type PushUnavailableReason =
  | 'native-runtime'
  | 'desktop'
  | 'webkit'
  | 'gateway'
  | 'insecure-context'
  | 'service-worker'
  | 'push-manager';

/** Notifications while the app is closed, by whichever means this device supports. */
export interface PushContextValue {
  readonly supported: boolean;
  readonly unavailableReason?: PushUnavailableReason | undefined;
  /** Whether the permission is known and everything is prepared. */
  readonly ready: boolean;
  /** Translated, for the user. */
  readonly error?: string | undefined;
  readonly permission: NotificationPermission;
  /** For this account on this device. */
  readonly enabled: boolean;
  /** Whether only some of the account's rooms notify, because there are too many. */
  readonly isIncomplete?: boolean | undefined;
  readonly busy: boolean;
  enable(): Promise<void>;
  disable(): Promise<void>;
  /** Starts over after an error. */
  retry(): void;
}
