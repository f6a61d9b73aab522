// A red dot on the tab's icon: a private message or a mention has arrived while the page wasn't in use.
import { isPageInUse } from '#src/core/wire/active-rooms.ts';
import { loadPicture } from './load-picture.ts';

const LINK_ID = 'ostrel-favicon-badge';
const FALLBACK_ICON = '/logo.svg';
const SIDE_PX = 64;
const DOT = { x: 49.92, y: 14.08, radius: 12.8, color: '#ff3b30' };
/** A transparent ring around the dot, so that it stands out from the icon. */
const GAP_RADIUS = 17.28;
const LOAD_TIMEOUT_MS = 10_000;
const RETRY_AFTER_MS = 60_000;

let isWanted = false;
let badged: Promise<string | undefined> | undefined;
/** The page's own icon links, removed while the dot is shown. */
let ownLinks: readonly HTMLLinkElement[] = [];

/** Returns false when the page is in use. */
export function setFaviconBadge(): boolean {
  if (typeof document === 'undefined' || isPageInUse()) return false;
  isWanted = true;
  void badgedIcon().then((icon) => {
    if (isWanted && icon) install(icon);
  });
  return true;
}

export function clearFaviconBadge(): void {
  isWanted = false;
  document.getElementById(LINK_ID)?.remove();
  document.head.append(...ownLinks);
  ownLinks = [];
}

function install(icon: string): void {
  if (document.getElementById(LINK_ID)) return;
  ownLinks = iconLinks();
  for (const link of ownLinks) link.remove();
  document.head.append(
    Object.assign(document.createElement('link'), { id: LINK_ID, rel: 'icon', type: 'image/png', href: icon }),
  );
}

const iconLinks = () => [...document.querySelectorAll<HTMLLinkElement>(`link[rel*="icon"]:not(#${LINK_ID})`)];

/**
 * Rendered once. If the icon can't be loaded, it is tried again after a while; browsers without canvas never show the
 * dot.
 */
function badgedIcon(): Promise<string | undefined> {
  badged ??= drawBadgedIcon().catch((error: unknown) => {
    console.warn('[notify]', error);
    setTimeout(() => (badged = undefined), RETRY_AFTER_MS);
    return undefined;
  });
  return badged;
}

async function drawBadgedIcon(): Promise<string | undefined> {
  const links = iconLinks();
  const source = (links.find(({ type }) => type === 'image/svg+xml') ?? links[0])?.href ?? FALLBACK_ICON;
  const picture = await loadPicture('favicon', source, LOAD_TIMEOUT_MS);
  const canvas = Object.assign(document.createElement('canvas'), { width: SIDE_PX, height: SIDE_PX });
  const context = canvas.getContext('2d');
  if (!context) return undefined;
  context.drawImage(picture, 0, 0, SIDE_PX, SIDE_PX);
  const disc = (radius: number) => {
    context.beginPath();
    context.arc(DOT.x, DOT.y, radius, 0, 2 * Math.PI);
    context.fill();
  };
  context.globalCompositeOperation = 'destination-out';
  disc(GAP_RADIUS);
  context.globalCompositeOperation = 'source-over';
  context.fillStyle = DOT.color;
  disc(DOT.radius);
  return canvas.toDataURL('image/png');
}
