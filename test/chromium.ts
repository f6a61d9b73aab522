import { findOnPath } from './on-path.ts';

/** The browser for tests: CHROMIUM when set, else the first one on PATH. Without one, only the launch fails. */
export const chromiumPath = (): string =>
  process.env.CHROMIUM ||
  (findOnPath('chromium', 'chromium-browser', 'google-chrome') ?? '/no-chromium-on-PATH-install-it-or-set-CHROMIUM');

/**
 * What a browser has for people alone. Each of its windows would load two pages for an address bar that nobody sees, as
 * much work as a tenth of a first visit. Only the last such list counts, so what the driver switches off stands here too.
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

/** Keeps the browser from calling its maker's hosts, which a closed network refuses. */
export const CHROMIUM_ARGS = [
  `--disable-features=${UNUSED_FEATURES.join()}`,
  '--disable-quic',
  '--no-first-run',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
];
