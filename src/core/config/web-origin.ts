import { isDesktopShell } from '../desktop/desktop-shell.ts';
import { getBuildConfig } from './build-config.ts';
import { PUBLIC_SITE } from './deployment.ts';
import { isNativePlatform } from './platform.ts';

/** Where people without the app find it. */
export const PUBLIC_WEB_ORIGIN = getBuildConfig('PUBLIC_WEB_ORIGIN') || PUBLIC_SITE;

/** Inside the phone and desktop shells the page has an origin that means nothing elsewhere. */
const isInShell = (): boolean => isNativePlatform() || isDesktopShell();

/** The origin of links that leave the app; empty outside a page. */
export function shareWebOrigin(): string {
  if (isInShell()) return PUBLIC_WEB_ORIGIN;
  return typeof location === 'undefined' ? '' : location.origin;
}
