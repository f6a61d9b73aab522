import { isDesktopShell } from '../desktop/desktop-shell.ts';
import { getBuildConfig } from './build-config.ts';
import { PUBLIC_SITE } from './deployment.ts';
import { isNativePlatform } from './platform.ts';

/** The public website, which people without the app can open. */
export const PUBLIC_WEB_ORIGIN = getBuildConfig('PUBLIC_WEB_ORIGIN') || PUBLIC_SITE;

/** Inside the phone and desktop shells, the page's origin means nothing to anyone else. */
const isInShell = (): boolean => isNativePlatform() || isDesktopShell();

/** The origin for links that are shared outside the app. Empty outside a page. */
export function shareWebOrigin(): string {
  if (isInShell()) return PUBLIC_WEB_ORIGIN;
  return typeof location === 'undefined' ? '' : location.origin;
}
