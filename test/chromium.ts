import { findOnPath } from './on-path.ts';

/** The browser for tests: CHROMIUM when set, else the first one on PATH. Without one, only the launch fails. */
export const chromiumPath = (): string =>
  process.env.CHROMIUM ||
  (findOnPath('chromium', 'chromium-browser', 'google-chrome') ?? '/no-chromium-on-PATH-install-it-or-set-CHROMIUM');

/** Keeps the browser from calling its maker's hosts, which a closed network refuses. */
export const CHROMIUM_ARGS = [
  '--disable-quic',
  '--no-first-run',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
];
