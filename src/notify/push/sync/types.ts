import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { PushPlanes } from '../../config/types.ts';
import type { PushLimits, PushServiceSubscription, PushWatch } from '../watches/types.ts';

/** Whether nothing newer has been asked for. */
export type IsCurrent = () => boolean;
/** Leaves whoever notifies what it needs to know. */
export type PrepareConfig = (isCurrent: IsCurrent) => Promise<void>;

/** One way to be woken. */
export interface PushTarget {
  readonly kind: 'napp' | 'web' | 'apns';
  readonly limits: PushLimits;
  /** In the place of what was registered before. False when something newer has been asked for meanwhile. */
  set(
    subscriptions: readonly PushServiceSubscription[],
    isCurrent: IsCurrent,
    gestureSubscription?: PushSubscription,
  ): Promise<boolean>;
  /** Removes all that this device has registered. */
  clear(): Promise<void>;
  /** From then on it notifies. */
  activate(prepareConfig: PrepareConfig, isCurrent: IsCurrent): Promise<boolean>;
}

export interface PushSync {
  readonly kind: 'sync';
  readonly target: PushTarget;
  readonly pubkey: Pubkey;
  readonly specs: readonly PushWatch[];
  readonly notificationSettingsReady: boolean;
  readonly planes: PushPlanes;
  readonly prepareConfig: PrepareConfig;
  /** Made in the moment in which the person allowed it: some browsers give none later. */
  readonly gestureSubscription?: PushSubscription | undefined;
}

export type PushSyncRequest = PushSync | { readonly kind: 'clear'; readonly target: PushTarget };

export interface PushSyncResult {
  /** Otherwise a later sync has to try again. */
  readonly completed: boolean;
  readonly activated: boolean;
  /** How many subscriptions the backend had no room for. */
  readonly dropped: number;
}
