import { PUBLIC_WEB_ORIGIN } from '#src/core/config/web-origin.ts';
import { isInAppPath } from '#src/core/native/in-app-path.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';

const APP_SCHEME = 'ostrel://open';

/** The path that an external link opens: a link with the app's own scheme or to the public site. */
export function parseDeepLink(link: string | undefined): string | undefined {
  if (!link) return undefined;
  if (link.startsWith(APP_SCHEME)) return ifInApp(link.slice(APP_SCHEME.length));
  const url = parseUrl(link);
  if (url?.protocol !== 'https:' || url.hostname !== parseUrl(PUBLIC_WEB_ORIGIN)?.hostname) return undefined;
  const path = url.pathname + url.search + url.hash;
  // The bare site opens the app's normal start page.
  return path === '/' ? undefined : ifInApp(path);
}

const ifInApp = (path: string): string | undefined => (isInAppPath(path) ? path : undefined);
