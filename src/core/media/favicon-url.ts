import { FAVICON_TEMPLATE } from '../config/deployment.ts';
import { parseUrl, withoutFragment } from '../urls/parse-url.ts';
import { fillUrlTemplate } from './url-template.ts';

/** Where the icon of a web page's site is fetched. */
export function faviconUrl(pageUrl: string, template: string = FAVICON_TEMPLATE): string | undefined {
  const url = parseUrl(withoutFragment(pageUrl));
  if (!url) return undefined;
  const { href, origin, protocol, username, password, host, hostname, port, pathname, search } = url;
  return fillUrlTemplate(template, {
    url: href,
    href,
    origin,
    protocol,
    username,
    password,
    host,
    hostname,
    port,
    pathname,
    search,
  });
}
