/** Why a device can't be woken for notifications. */
export type PushUnavailableReason =
  | 'native-runtime'
  | 'desktop'
  | 'webkit'
  | 'gateway'
  | 'insecure-context'
  | 'service-worker'
  | 'push-manager';

/** Notifications while the program is closed, whichever way this device gets them. */
export interface PushContextValue {
  readonly supported: boolean;
  readonly unavailableReason?: PushUnavailableReason | undefined;
  /** The permission is known, and all is prepared. */
  readonly ready: boolean;
  /** In words for the person. */
  readonly error?: string | undefined;
  readonly permission: NotificationPermission;
  /** On for this account on this device. */
  readonly enabled: boolean;
  readonly busy: boolean;
  enable(): Promise<void>;
  disable(): Promise<void>;
  /** Starts over after an error. */
  retry(): void;
}
