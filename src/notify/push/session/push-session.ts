// Keeps this device registered for push as long as the account wants it, for every kind of push, and updates the
// registration when the account's rooms and settings change.
import { replaceEqualDeep } from '@tanstack/react-query';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { Listeners } from '#src/core/listeners.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { DeviceReadState } from '#src/accounts/read-marks/read-state.ts';
import { onBeforeAccountExit, watchAccountExit } from '#src/accounts/login/account-exit.ts';
import {
  isNotificationApiAvailable,
  notificationPermission,
  writeForegroundIntent,
} from '../../foreground/foreground-intent.ts';
import { lastReadAddresses } from '../watches/last-read-addresses.ts';
import { PushSyncQueue } from '../sync/push-sync-queue.ts';
import { syncPushWatches } from '../sync/sync-push-watches.ts';
import type { IsCurrent, PushSyncResult, PushTarget } from '../sync/types.ts';
import { markWebPushDisabled } from '../sync/worker-switch.ts';
import { notPrepared } from './not-prepared.ts';
import { readPushIntent, writePushIntent } from './push-intent.ts';
import type { PushInputs, PushPath } from './push-path.ts';

const MESSAGES = messageDescriptorMap({
  cannotRefresh: {
    id: 'push.cannotRefresh',
    defaultMessage: "OSTREL couldn't refresh background notifications. Check your connection and retry.",
  },
  cannotEnable: {
    id: 'push.cannotEnable',
    defaultMessage: "OSTREL couldn't enable background notifications. Check your connection and retry.",
  },
  restoring: {
    id: 'push.restoring',
    defaultMessage:
      'OSTREL is still restoring your notification settings. Background notifications will finish enabling automatically.',
  },
});

const FIRST_RETRY_MS = 10_000;
const MAX_RETRIES = 3;

export interface PushSessionState {
  /** Whether the permission is known and everything is prepared. */
  readonly ready: boolean;
  readonly error?: string | undefined;
  /** Set when the notifier couldn't get its configuration. */
  readonly configError?: string | undefined;
  readonly permission: NotificationPermission;
  readonly enabled: boolean;
  readonly busy: boolean;
  /** Whether there was no room for all rooms. */
  readonly isIncomplete?: boolean;
}

/** What the page can tell before anything is prepared. */
const firstState = (): PushSessionState => ({
  ready: false,
  permission: isNotificationApiAvailable() ? notificationPermission() : 'default',
  enabled: false,
  busy: false,
});

export class PushSession {
  readonly #path: PushPath;
  readonly #self: Pubkey;
  readonly #queue = new PushSyncQueue(syncPushWatches);
  readonly #changes = new Listeners();
  #state = firstState();
  #target: PushTarget | undefined;
  #inputs: PushInputs | undefined;

  /** Fingerprints of what the last complete sync has registered, and of what the current one registers. */
  #synced: string | undefined;
  #syncing: string | undefined;
  /** The fingerprint that couldn't be registered. It is retried on its own schedule. */
  #failed: string | undefined;
  #failures = 0;
  #retryTimer: ReturnType<typeof setTimeout> | undefined;
  /** Writes and deletions of the notifier's configuration run one after another. */
  #configWork: Promise<unknown> = Promise.resolve();
  /** The configuration last written for the notifier. */
  #written: PushInputs | 'nothing' | undefined;
  /** Whether the account was left or the session has ended. */
  #isEnded = false;

  constructor(path: PushPath, self: Pubkey) {
    this.#path = path;
    this.#self = self;
  }

  readonly getState = (): PushSessionState => this.#state;
  readonly subscribe = (listener: () => void): Release => this.#changes.subscribe(listener);

  start(): Release {
    this.#isEnded = false;
    const fence = () => this.#end();
    const releases = [
      // If the state can't be read now, it is read again when the user returns.
      this.#path.watch((change) => void this.#refresh(change === 'register').catch(() => {})),
      onBeforeAccountExit(() => this.#leave()),
      watchAccountExit({ pubkey: this.#self, fence, reload: () => {} }),
      fence,
    ];
    void this.#prepare();
    return () => releases.forEach((release) => release());
  }

  /** Call it whenever the inputs have changed. */
  follow(inputs: PushInputs): void {
    // Each private message creates new lists, which are mostly equal to the old ones.
    this.#inputs = replaceEqualDeep(this.#inputs, inputs);
    // A sync based on the device's default settings must not complete.
    if (!inputs.config.notificationSettingsReady) this.#queue.invalidate();
    this.#considerSync();
    this.#considerConfig();
  }

  /** Call it in the user's own click, because some browsers don't allow it otherwise. */
  async enable(): Promise<void> {
    const target = this.#target;
    if (!this.#state.ready || !target || this.#isEnded) return;
    this.#set({ busy: true, error: undefined });
    try {
      const gestureSubscription = await this.#path.subscribe?.();
      writePushIntent(true);
      writeForegroundIntent(true);
      this.#forgetSync();
      const result = await this.#sync(target, gestureSubscription);
      if (this.#isEnded) return;
      const isGranted = result?.completed === true || gestureSubscription !== undefined;
      this.#set({
        ...(isGranted && { permission: 'granted' }),
        enabled: result?.completed === true,
        error: result?.completed ? undefined : translate(MESSAGES.restoring),
      });
    } catch (error) {
      await this.#explainRefusal(error);
    } finally {
      this.#set({ busy: false });
      // Changes made meanwhile couldn't be synced without the permission.
      this.#considerSync();
      this.#considerConfig();
    }
  }

  async disable(): Promise<void> {
    this.#set({ busy: true });
    writePushIntent(false);
    writeForegroundIntent(false);
    this.#queue.invalidate();
    this.#forgetSync();
    try {
      await this.#stopNotifying();
    } catch (error) {
      // The device is silent anyway, and the service will find that its endpoint is gone.
      console.warn(`${this.#path.tag} clearing subscriptions failed:`, error);
    } finally {
      this.#set({ busy: false, enabled: false, error: undefined, configError: undefined });
    }
  }

  /** Starts again after an error, or registers again. */
  retry(): void {
    this.#set({ error: undefined });
    this.#forgetSync();
    if (this.#state.ready) this.#considerSync();
    else void this.#prepare();
  }

  async #prepare(): Promise<void> {
    try {
      this.#target = await this.#path.prepare();
      await this.#refresh(false).catch((cause: unknown) => {
        throw notPrepared(cause);
      });
      this.#set({ ready: true });
      this.#considerSync();
      this.#considerConfig();
    } catch (error) {
      console.warn(`${this.#path.tag} preparation failed:`, error);
      this.#set({ error: reasonOf(error) });
    }
  }

  /**
   * Reads the permission and the registration again: the user may have changed the permission in the browser's
   * settings, or the browser may have changed the subscription.
   */
  async #refresh(isRegisteredAnew: boolean): Promise<void> {
    if (this.#isEnded) return;
    // If preparing has failed before, it may succeed now.
    if (!this.#state.ready && this.#state.error) return this.retry();
    if (!this.#target) return;
    const { isSubscribed, permission } = await this.#path.readPermission();
    const isWanted = permission === 'granted' && readPushIntent();
    this.#set({ permission, enabled: isSubscribed && isWanted });
    if (!this.#state.ready) return;
    if (isRegisteredAnew || (isWanted && !isSubscribed)) this.#forgetSync();
    this.#considerSync();
    this.#considerConfig();
  }

  #considerSync(): void {
    const { permission, ready } = this.#state;
    const config = this.#inputs?.config;
    if (!ready || !this.#target || !config || this.#isEnded || permission !== 'granted' || !readPushIntent()) return;
    const { notificationSettingsReady, planes, specs, watchSetReady } = config;
    // Nothing is known yet. That differs from having nothing to watch.
    const isEmpty = !watchSetReady && specs.length === 0 && !Object.values(planes).includes(true);
    if (!notificationSettingsReady || isEmpty) return;
    const wanted = fingerprintOf(config);
    if ([this.#synced, this.#syncing, this.#failed].includes(wanted)) return;
    clearTimeout(this.#retryTimer);
    this.#sync(this.#target).then(
      (result) => {
        if (!result?.completed) return;
        this.#set({ enabled: true, error: undefined });
        this.#considerConfig();
      },
      (error: unknown) => this.#retryLater(wanted, error),
    );
  }

  async #sync(target: PushTarget, gestureSubscription?: PushSubscription): Promise<PushSyncResult | undefined> {
    const config = this.#inputs?.config;
    // The account may have been left while the browser's prompt was open.
    if (!config || this.#isEnded) return undefined;
    const { notificationSettingsReady, planes, specs } = config;
    const fingerprint = fingerprintOf(config);
    this.#syncing = fingerprint;
    try {
      const result = await this.#queue.run({
        kind: 'sync',
        target,
        pubkey: this.#self,
        specs,
        lastRead: () => lastReadAddresses(config, new DeviceReadState(this.#self).read()),
        notificationSettingsReady,
        planes,
        prepareConfig: (isCurrent) => this.#writeConfig(isCurrent),
        gestureSubscription,
      });
      if (result?.completed) {
        this.#synced = fingerprint;
        this.#failures = 0;
        this.#set({ isIncomplete: result.dropped > 0 });
      }
      return result;
    } finally {
      if (this.#syncing === fingerprint) this.#syncing = undefined;
    }
  }

  #retryLater(wanted: string, error: unknown): void {
    if (this.#isEnded) return;
    this.#failed = wanted;
    console.warn(`${this.#path.tag} sync failed:`, error);
    if (this.#failures >= MAX_RETRIES) return this.#set({ error: translate(MESSAGES.cannotRefresh) });
    const waitMs = FIRST_RETRY_MS * 2 ** this.#failures++;
    this.#retryTimer = setTimeout(() => {
      this.#failed = undefined;
      this.#considerSync();
    }, waitMs);
  }

  #forgetSync(): void {
    this.#synced = undefined;
    this.#syncing = undefined;
    this.#failed = undefined;
    this.#failures = 0;
    clearTimeout(this.#retryTimer);
  }

  /** Keeps the configuration of the notifier up to date that works while the page is closed. */
  #considerConfig(): void {
    const inputs = this.#inputs;
    if (!inputs || this.#isEnded) return;
    const { enabled, ready } = this.#state;
    if (!readPushIntent() || (this.#path.clearsConfigWhenOff && ready && !enabled)) {
      if (this.#written !== 'nothing') this.#clearConfig().catch(() => {}); // The worker is disabled as well.
      return;
    }
    if (inputs === this.#written || !enabled || !inputs.config.notificationSettingsReady) return;
    this.#writeConfig(() => inputs === this.#inputs).catch((error: unknown) => {
      // Otherwise newer inputs are already being written.
      if (inputs === this.#inputs && !this.#isEnded) this.#warnOfConfig(error);
    });
  }

  /** Rejects when writing fails, unless the path provides a message for the user. */
  async #writeConfig(isCurrent: IsCurrent): Promise<void> {
    const inputs = this.#inputs;
    const requireCurrent = () => {
      if (inputs?.config.notificationSettingsReady && !this.#isEnded && readPushIntent() && isCurrent()) return;
      throw new Error('Push session changed before its config could be written');
    };
    requireCurrent();
    if (!inputs || !this.#path.isConfigReady(inputs.config)) return;
    try {
      // Collecting takes a while, and a deletion must not wait for it.
      const write = await this.#path.collectConfig(inputs);
      await this.#inTurn(async () => {
        requireCurrent();
        await write();
        this.#written = inputs;
      });
      if (this.#state.configError) this.#set({ configError: undefined });
    } catch (error) {
      if (!this.#path.describeConfigFailure || !isCurrent() || this.#isEnded) throw error;
      this.#warnOfConfig(error);
      this.#set({ configError: this.#path.describeConfigFailure(error) });
    }
  }

  #warnOfConfig(error: unknown): void {
    console.warn(`${this.#path.tag} writing ${this.#path.configName} failed:`, error);
  }

  #clearConfig(): Promise<void> {
    return this.#inTurn(async () => {
      this.#written = 'nothing';
      await this.#path.clearConfig();
    });
  }

  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#configWork.then(work);
    this.#configWork = result.catch(() => {}); // The caller gets the error.
    return result;
  }

  /** Stops the device first and then the backend, which may not answer. */
  async #stopNotifying(): Promise<void> {
    const target = this.#target;
    try {
      await this.#path.silence();
      await this.#clearConfig().catch(() => {}); // Without notifications, the configuration isn't used.
      if (target) await this.#queue.runExclusive({ kind: 'clear', target });
    } finally {
      // A sync in progress may have enabled the worker again.
      await markWebPushDisabled();
    }
  }

  async #leave(): Promise<void> {
    this.#end();
    await this.#stopNotifying();
  }

  #end(): void {
    this.#isEnded = true;
    this.#queue.invalidate();
    clearTimeout(this.#retryTimer);
  }

  async #explainRefusal(error: unknown): Promise<void> {
    // An embedding app shows its own prompt to the user.
    const isDeclined = error instanceof Error && /user rejected/i.test(error.message);
    if (isDeclined) writePushIntent(false);
    const { permission } = await this.#path.readPermission().catch(() => this.#state);
    this.#set({ permission });
    if (isDeclined || permission === 'denied') return;
    console.warn(`${this.#path.tag} enable failed:`, error);
    this.#set({ error: translate(MESSAGES.cannotEnable) });
  }

  #set(change: Partial<PushSessionState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changes.notify();
  }
}

const fingerprintOf = ({
  dmConfigReady,
  notificationSettingsReady,
  planes,
  specs,
  tavrineConfigReady,
  watchSetReady,
}: PushInputs['config']): string =>
  JSON.stringify([notificationSettingsReady, dmConfigReady, tavrineConfigReady, planes, watchSetReady, specs]);
