import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { PushPlanes } from '../../config/types.ts';
import type { PushLimits, PushServiceSubscription, PushWatch } from '../watches/types.ts';

/** Whether this is still the newest request. */
export type IsCurrent = () => boolean;
/** Stores what the notifier needs to know. */
export type PrepareConfig = (isCurrent: IsCurrent) => Promise<void>;

/** One kind of push. */
export interface PushTarget {
  readonly kind: 'napp' | 'web' | 'apns';
  readonly limits: PushLimits;
  /** Replaces what was registered before. Returns false when a newer request has come meanwhile. */
  set(
    subscriptions: readonly PushServiceSubscription[],
    isCurrent: IsCurrent,
    gestureSubscription?: PushSubscription,
  ): Promise<boolean>;
  /** Removes everything that this device has registered. */
  clear(): Promise<void>;
  /** Enables notifications. */
  activate(prepareConfig: PrepareConfig, isCurrent: IsCurrent): Promise<boolean>;
}

export interface PushSync {
  readonly kind: 'sync';
  readonly target: PushTarget;
  readonly pubkey: Pubkey;
  readonly specs: readonly PushWatch[];
  /** When the rooms behind the watched addresses were last read. If not all fit, the latest ones are watched. */
  readonly lastRead: () => ReadonlyMap<string, number>;
  readonly notificationSettingsReady: boolean;
  readonly planes: PushPlanes;
  readonly prepareConfig: PrepareConfig;
  /** A subscription created in the user's click: some browsers don't allow it later. */
  readonly gestureSubscription?: PushSubscription | undefined;
}

export type PushSyncRequest = PushSync | { readonly kind: 'clear'; readonly target: PushTarget };

export interface PushSyncResult {
  /** If false, a later sync has to try again. */
  readonly completed: boolean;
  readonly activated: boolean;
  /** How many subscriptions exceeded the backend's limit. */
  readonly dropped: number;
}
