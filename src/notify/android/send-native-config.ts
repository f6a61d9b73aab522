import { steadyMs } from '#src/core/clock.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import { setIdleEnabled } from '#src/core/sync/idle.ts';
import { currentLanguage } from '#src/i18n/translate.ts';
import { type NativeEnablement, setNativeEnablement } from './native-enablement.ts';
import { notificationService } from './service-plugin.ts';
import type { NativeNotificationConfig, StoppedNativeConfig } from './types.ts';

/** The minimal time before a service that has lost its configuration gets it again. */
const REPAIR_PAUSE_MS = 5_000;

interface Situation {
  readonly loggedOut: boolean;
  readonly enablement: NativeEnablement;
  /** Whether everything that the service needs is known. */
  readonly allReady: boolean;
  readonly nothingToWatch: boolean;
  /** As reported by the service; undefined before the first report. */
  readonly persistedConfigEnabled: boolean | undefined;
}

/** "preserve" leaves the service as it is, because too little is known to configure it. */
export function decideNativeConfigAction(now: Situation): 'preserve' | 'disable' | 'configure' {
  const { allReady, enablement, loggedOut, nothingToWatch, persistedConfigEnabled } = now;
  if (enablement === 'unknown') return 'preserve';
  if (loggedOut || enablement === 'disabled') return 'disable';
  if (allReady) return nothingToWatch ? 'disable' : 'configure';
  return nothingToWatch && persistedConfigEnabled !== true ? 'preserve' : 'configure';
}

let sent: string | undefined;
let forced: { readonly text: string; readonly atMs: number } | undefined;
let work: Promise<void> = Promise.resolve();

/** Sends configurations one after another, and each only once. `force` sends it again to a service that has lost it. */
export function sendNativeConfig(config: NativeNotificationConfig, force = false): Promise<void> {
  const text = JSON.stringify(config);
  if (force) {
    if (forced?.text === text && steadyMs() - forced.atMs < REPAIR_PAUSE_MS) return work;
    forced = { text, atMs: steadyMs() };
  } else if (text === sent) {
    return work;
  }
  sent = text;
  const configure = async () => {
    try {
      await notificationService.configure(config);
      // The app may only rest while something else watches the relays.
      setIdleEnabled(config.enabled);
    } catch (error) {
      if (sent === text) sent = undefined;
      throw error;
    }
  };
  work = work.then(configure, configure);
  return work;
}

export const stoppedConfig = (): StoppedNativeConfig => ({ enabled: false, locale: currentLanguage() });

/** For leaving an account. The user's choice stays and applies to the next account. */
export async function disableNativeNotifications(): Promise<void> {
  if (!isAndroid()) return;
  setNativeEnablement('disabled');
  await sendNativeConfig(stoppedConfig());
}
