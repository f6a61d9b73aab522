import { getBuildConfig } from '../config/build-config.ts';
import { parseUrl, withoutFragment } from '../urls/parse-url.ts';
import { fillUrlTemplate } from './url-template.ts';

/** The URL of a website's icon; `undefined` if this deployment has no icon service. */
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
