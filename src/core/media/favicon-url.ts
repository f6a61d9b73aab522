import { getBuildConfig } from '../config/build-config.ts';
import { parseUrl, withoutFragment } from '../urls/parse-url.ts';
import { fillUrlTemplate } from './url-template.ts';

/** Where the icon of a web page's site is fetched; nothing when this deployment names no service for it. */
export function faviconUrl(pageUrl: string, template = getBuildConfig('SITE_ICONS')): string | undefined {
  const url = parseUrl(withoutFragment(pageUrl));
  if (!url || !template) return undefined;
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
