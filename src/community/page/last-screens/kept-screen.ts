// A copy of a conversation's DOM from when the user left it.
import { deviceMs } from '#src/core/clock.ts';
import {
  channelHistoryScope,
  channelScope,
  communityControlScope,
  communityGuestbookScope,
  readWithdrawnScope,
} from '#src/core/names/wire-scopes.ts';
import { EVENT_ID, EXPIRES_AT, SCROLL_ANCHOR } from '#src/chat/timeline/dom-attributes.ts';

export interface KeptScreen {
  readonly page: HTMLElement;
  /** Id of its topmost message. */
  readonly topId: string;
  readonly untilMs: number;
  /** The copy is only valid with the same window size and root attributes. */
  readonly surroundings: string;
}

/** Up to this distance from the bottom, the user is reading the newest messages. */
const MAX_UP_PX = 60;
/** Excluded, because copies would load or play. */
const PLAYING = 'iframe, video, audio, object, embed';
/** Cards of messages from elsewhere, which may have been deleted there. */
const FROM_ELSEWHERE = '[role=link]';

export const isDrawn = (room: Element): boolean => room.querySelector(`[${SCROLL_ANCHOR}]`) !== null;

/**
 * Copies the visible part of a room. `undefined` if it wouldn't reopen like this, because it was scrolled up or
 * covered.
 */
export function copyScreen(room: HTMLElement): KeptScreen | undefined {
  const rows = room.querySelector(`[${SCROLL_ANCHOR}]`)?.parentElement;
  const area = rows?.closest('section');
  const covered = rows?.closest('[inert]') ?? null;
  if (!rows || !area || (covered && room.contains(covered))) return undefined;
  if (area.scrollHeight - area.clientHeight - area.scrollTop > MAX_UP_PX) return undefined;
  const { top } = area.getBoundingClientRect();
  const shown = [...rows.children].filter((row) => row.getBoundingClientRect().bottom > top && !isUnreadDivider(row));
  const topId = shown.map(messageIdIn).find((id) => id !== undefined);
  if (topId === undefined || [room, ...shown].some((part) => part.querySelector(`${PLAYING}, ${FROM_ELSEWHERE}`)))
    return undefined;

  const copyOf = (node: Node): Node => {
    if (!node.contains(rows)) return node.cloneNode(true);
    const copy = node.cloneNode() as HTMLElement;
    // Aligns the newest message with the bottom without scrolling.
    if (node === area) copy.style.justifyContent = 'flex-end';
    copy.append(...(node === rows ? shown : [...node.childNodes]).map(copyOf));
    return copy;
  };
  const page = copyOf(room) as HTMLElement;
  for (const image of page.querySelectorAll('img')) Object.assign(image, { loading: 'eager', decoding: 'sync' });
  return { page, topId, untilMs: truthEndsMs(shown), surroundings: surroundingsNow() };
}

/** Omitted, because it is gone at the next visit. */
const isUnreadDivider = (row: Element): boolean => row.getAttribute(SCROLL_ANCHOR) === 'unread-divider';

const messageIdIn = (row: Element): string | undefined =>
  row.querySelector(`[${EVENT_ID}]`)?.getAttribute(EVENT_ID) ?? undefined;

/** The copy expires at midnight, when "today" changes, or when a message in it expires. */
function truthEndsMs(rows: readonly Element[]): number {
  const expiring = rows.flatMap((row) => [...row.querySelectorAll(`[${EXPIRES_AT}]`)]);
  const midnightMs = new Date(deviceMs()).setHours(24, 0, 0, 0);
  return Math.min(midnightMs, ...expiring.map((element) => Number(element.getAttribute(EXPIRES_AT)) * 1_000));
}

/** The root element's attributes contain the theme, the language and the font size. */
const surroundingsNow = (): string =>
  `${innerWidth} ${innerHeight} ${(document.documentElement.cloneNode() as Element).outerHTML}`;

export const isStillTrue = ({ surroundings, untilMs }: KeptScreen): boolean =>
  deviceMs() < untilMs && surroundings === surroundingsNow();

interface KeptPlace {
  readonly communityId: string;
  readonly channelId: string;
}

/** Any change to the channel or its rules invalidates the copy, because it may have removed a message. */
export function isTouchedBy(scopes: ReadonlySet<string>, { channelId, communityId }: KeptPlace): boolean {
  const channelScopes = [channelScope, channelHistoryScope].map((scopeOf) => scopeOf(channelId));
  const rules = [communityControlScope, communityGuestbookScope].map((scopeOf) => scopeOf(communityId));
  return (
    [...channelScopes, ...rules].some((scope) => scopes.has(scope)) ||
    [...scopes].some((scope) => readWithdrawnScope(scope)?.[0] === channelId)
  );
}
