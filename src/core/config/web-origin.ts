import { isDesktopShell } from '../desktop/desktop-shell.ts';
import { getBuildConfig } from './build-config.ts';
import { PUBLIC_SITE } from './deployment.ts';
import { isNativePlatform } from './platform.ts';

/** Where people without the app find it. */
export const PUBLIC_WEB_ORIGIN = getBuildConfig('PUBLIC_WEB_ORIGIN') || PUBLIC_SITE;

/** Older builds and stored files know the shells by it. */
const SHELL_ORIGIN = 'app://sarvik';

/** Inside the phone and desktop shells the page has an origin that means nothing elsewhere. */
const isInShell = (): boolean => isNativePlatform() || isDesktopShell();

/** The origin of links that leave the app; empty outside a page. */
export function shareWebOrigin(): string {
  if (isInShell()) return PUBLIC_WEB_ORIGIN;
  return typeof location === 'undefined' ? '' : location.origin;
}

/** The origin that stands for the program itself, in its messages to pages that it frames and to other programs. */
export function appOrigin(): string {
  return isInShell() || typeof location === 'undefined' ? SHELL_ORIGIN : location.origin;
}
