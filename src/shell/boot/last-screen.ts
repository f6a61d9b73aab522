// How a conversation looked when its page was left. At the next start public/boot/last-screen.js shows that in the place
// of the splash, until the program draws the page itself: what was said last can be read before any of it has loaded.
import { deviceMs } from '#src/core/clock.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { ACTIVE_PUBKEY_KEY, LAST_SCREEN_KEY } from '#src/core/names/storage-keys.ts';
import { isBootSettled } from '#src/core/sync/boot-settled.ts';
import { MAIN_CHAT_ROUTE } from '#src/shell/routes/home-route.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { EXPIRES_AT } from '#src/chat/timeline/dom-attributes.ts';
import { describeElement, type ElementPicture } from './describe-element.ts';

/** Both files know it. */
export interface LastScreen {
  /** Class names mean something only together with the styles of their build. */
  readonly build: string;
  readonly pubkey: string;
  readonly untilMs: number;
  /** The addresses that lead there. */
  readonly paths: readonly string[];
  readonly width: number;
  readonly styles: readonly string[];
  readonly page: readonly ElementPicture[];
}

/** A page with more on it than this is not kept. */
const MAX_LENGTH = 1_000_000;

export function watchLastScreen(): Release {
  const onLeave = () => {
    // Whoever leaves before that has seen the one that is kept.
    if (isBootSettled()) writeLocal(LAST_SCREEN_KEY, pictureOfPage());
  };
  window.addEventListener('pagehide', onLeave);
  const stop = () => window.removeEventListener('pagehide', onLeave);
  const unregister = registerExitReset('last screen', () => {
    stop();
    writeLocal(LAST_SCREEN_KEY, null);
  });
  return () => {
    stop();
    unregister();
  };
}

/** Nothing where the page holds no conversation, or where another tab has left the account. */
function pictureOfPage(): string | null {
  const { pathname } = location;
  const route = parseRoutePath(pathname);
  const pubkey = getActivePubkey();
  if (!pubkey || readLocal(ACTIVE_PUBKEY_KEY) !== pubkey || route?.kind !== 'tavrine' || route.pane) return null;
  const root = document.getElementById('root');
  const screen: LastScreen = {
    build: document.querySelector('meta[name="build"]')?.getAttribute('content') ?? '',
    pubkey,
    untilMs: truthEndsMs(root),
    paths: pathname === MAIN_CHAT_ROUTE ? ['/', pathname] : [pathname],
    width: window.innerWidth,
    styles: [...document.querySelectorAll('link[rel="stylesheet"]')].map((link) => link.getAttribute('href') ?? ''),
    page: [...(root?.children ?? [])].flatMap((element) => describeElement(element) ?? []),
  };
  const text = JSON.stringify(screen);
  return text.length <= MAX_LENGTH ? text : null;
}

/** At midnight "today" is yesterday, and some messages disappear before. */
function truthEndsMs(root: HTMLElement | null): number {
  const expiring = [...(root?.querySelectorAll(`[${EXPIRES_AT}]`) ?? [])];
  const midnightMs = new Date(deviceMs()).setHours(24, 0, 0, 0);
  return Math.min(midnightMs, ...expiring.map((element) => Number(element.getAttribute(EXPIRES_AT)) * 1_000));
}
