// Services that run as long as the page is open, whoever is signed in. Add new ones here.
import { sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { exposePerfReport, startLagProbe } from '#src/core/debug/performance-timeline.ts';
import { exposeRelayReports } from '#src/core/debug/relay-log.ts';
import { startAttachmentUrls } from '#src/core/media/attachment-urls.ts';
import { startMediaCache } from '#src/core/media/media-cache.ts';
import { startMediaPauseOnHide } from '#src/core/media/media-pause.ts';
import { holdKnownProfiles, startProfiles } from '#src/core/profiles/profile-sync.ts';
import { prepareFewKeys } from '#src/core/nostr/curve.ts';
import { initVerifiedIdLog } from '#src/core/relay/verify-events.ts';
import { watchRelayClock } from '#src/core/relay/relay-clock.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { startStore } from '#src/core/store/start-store.ts';
import { startSync } from '#src/core/sync/sync-scheduler.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';
import { restoreGroupKeyMemo } from '#src/community/sync/keys/group-key-memo.ts';
import { watchHeldMenus } from '#src/shell/gestures/held-menus.ts';
import { keepInputMethodKeys } from '#src/shell/gestures/input-method-keys.ts';
import { watchReducedEffects } from '#src/shell/gestures/reduced-effects.ts';
import { isWindowResting, onWindowRestingChange, watchWindowResting } from '#src/shell/gestures/window-resting.ts';
import { watchZoom } from '#src/shell/gestures/zoomed-in.ts';
import { watchLastScreen } from './last-screen.ts';
import {
  exposeStorageCensus,
  healMissingModules,
  keepStorage,
  markPhoneShell,
  showFullscreenHint,
  toastDeviceFull,
  watchKeyboardShift,
  watchPhoneFocus,
} from './page-services.ts';
import { askPhoneEarly } from './phone-requests.ts';
import { startServiceWorker } from './service-worker.ts';
import { watchBack } from './watch-back.ts';

const OPENING_MS = 5_000;

type StartService = () => Release | void;

/** Started in this order, before the first render. */
const SERVICES: readonly StartService[] = [
  askPhoneEarly,
  prepareFewKeys,
  keepInputMethodKeys,
  healMissingModules,
  watchRelayClock,
  exposeStorageCensus,
  exposePerfReport,
  exposeRelayReports,
  startStore,
  startMediaCache,
  startAttachmentUrls,
  watchReducedEffects,
  watchZoom,
  watchWindowResting,
  watchPhoneFocus,
  watchBack,
  watchHeldMenus, // Before the first rows are shown, because a long press on a channel would otherwise open it.
  startMediaPauseOnHide,
  showFullscreenHint,
  markPhoneShell,
  watchKeyboardShift,
  keepStorage,
  toastDeviceFull,
  startLagProbe,
  startServiceWorker,
  watchLastScreen,
];

/** These open the device database, so its older version must have been moved before. */
const DATABASE_SERVICES: readonly StartService[] = [
  () => void restoreGroupKeyMemo(secretKv(getLocalDb().kv), window),
  () => initVerifiedIdLog(() => getLocalDb().kv),
  startProfiles,
  // By then, the checks for new keys have started, and hold profiles back themselves.
  () => holdKnownProfiles(sleep(OPENING_MS)),
  () => startSync([{ isActive: isWindowResting, onChange: onWindowRestingChange }]),
];

/** Returns a disposer for all of them. */
export const startProgramServices = (): Release => startAll(SERVICES);
export const startDatabaseServices = (): Release => startAll(DATABASE_SERVICES);

/** If a service fails to start, the app still starts without it. */
export function startAll(services: readonly StartService[]): Release {
  const releases: Release[] = [];
  for (const start of services) {
    try {
      const release = start();
      if (release) releases.push(release);
    } catch (error) {
      console.error('A service did not start:', error);
    }
  }
  return () => {
    for (const release of releases.toReversed()) release();
  };
}
