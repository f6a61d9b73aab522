import { findOnPath } from './on-path.ts';

/**
 * The browser for tests: `CHROMIUM` if set, otherwise the first one on the `PATH`. If there is none, only launching it
 * fails.
 */
export const chromiumPath = (): string =>
  process.env.CHROMIUM ||
  (findOnPath('chromium', 'chromium-browser', 'google-chrome') ?? '/no-chromium-on-PATH-install-it-or-set-CHROMIUM');

/**
 * Browser features that tests don't need. For the address bar alone, each window would load two pages, which is a tenth
 * of the work of a first visit. Chromium uses only the last `--disable-features`, so the list repeats what the test
 * driver disables.
 */
const UNUSED_FEATURES = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'AimEnabled',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'PreconnectToSearch',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
];

/** Also keeps the browser from connecting to its vendor's servers, which a restricted network refuses. */
export const CHROMIUM_ARGS = [
  `--disable-features=${UNUSED_FEATURES.join()}`,
  '--disable-quic',
  '--no-first-run',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
];
