import { deviceMs } from '#src/core/clock.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import { readLocal } from '#src/core/local-storage.ts';
import { ACTIVE_PUBKEY_KEY } from '#src/core/names/storage-keys.ts';
import { MAIN_CHAT_ROUTE } from '#src/shell/routes/home-route.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { EVENT_ID, EXPIRES_AT } from '#src/chat/timeline/dom-attributes.ts';
import { describeElement, type ElementPicture } from './describe-element.ts';

/** public/boot/last-screen.js uses the same format. */
export interface LastScreen {
  /** Class names are only valid with the styles of the same build. */
  readonly build: string;
  readonly pubkey: string;
  readonly untilMs: number;
  /** The paths that show this page. */
  readonly paths: readonly string[];
  readonly width: number;
  readonly styles: readonly string[];
  readonly page: readonly ElementPicture[];
}

/** Larger snapshots aren't saved. */
const MAX_LENGTH = 1_000_000;
/** Up to this distance from the end, the user is reading the newest messages. */
const MAX_UP_PX = 60;

/** Null if the page wouldn't start like this, or if another tab has logged out. */
export function pictureOfPage(): string | null {
  const { pathname } = location;
  const route = parseRoutePath(pathname);
  const pubkey = getActivePubkey();
  if (!pubkey || readLocal(ACTIVE_PUBKEY_KEY) !== pubkey || route?.kind !== 'tavrine' || route.pane) return null;
  const root = document.getElementById('root');
  if (!route.messageId && isLeftFurtherUp(root)) return null;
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

/** Unless its address contains a message, a conversation always opens at the newest one. */
function isLeftFurtherUp(root: HTMLElement | null): boolean {
  const area = root?.querySelector(`[${EVENT_ID}]`)?.closest('section');
  return !!area && area.scrollHeight - area.clientHeight - area.scrollTop > MAX_UP_PX;
}

/** At midnight "today" becomes wrong, and some messages expire before. */
function truthEndsMs(root: HTMLElement | null): number {
  const expiring = [...(root?.querySelectorAll(`[${EXPIRES_AT}]`) ?? [])];
  const midnightMs = new Date(deviceMs()).setHours(24, 0, 0, 0);
  return Math.min(midnightMs, ...expiring.map((element) => Number(element.getAttribute(EXPIRES_AT)) * 1_000));
}
