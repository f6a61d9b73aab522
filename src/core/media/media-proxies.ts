// A media proxy fetches pictures for the person, so that strangers' servers never see their address.
import { getBuildConfig } from '../config/build-config.ts';
import { fnv1a32 } from '../fnv1a.ts';
import { withoutFragment } from '../urls/parse-url.ts';
import { sanitizeUrl } from '../urls/sanitize-url.ts';
import { absoluteMediaUrl, isInlineMediaUrl, urlHostname } from './media-urls.ts';
import { fillUrlTemplate } from './url-template.ts';

const MAX_PROXIES = 32;
/** Any URL will do: it only serves to find the host of a template. */
const PROBE_URL = 'https://probe.invalid/x';

/** A template with its placeholder `{href}` or `{+href}`; empty when the text leads to no web server. */
export function normalizeMediaProxyTemplate(text: string | undefined): string {
  const template = text?.trim() ?? '';
  if (!sanitizeUrl(fillUrlTemplate(template, { href: PROBE_URL }))) return '';
  if (/\{\+?href\}/.test(template)) return template;
  return template + (template.endsWith('=') ? '{href}' : '{+href}');
}

/** The one of this deployment, which people can switch on; empty when it has none. */
export const DEFAULT_MEDIA_PROXY = normalizeMediaProxyTemplate(getBuildConfig('MEDIA_PROXY'));

/** One template a line, or between commas; "#" begins a remark. */
export function parseMediaProxyList(text: string): string[] {
  const entries = text.split(/[\r\n,]+/).map((entry) => entry.trim());
  const templates = entries.filter((entry) => !entry.startsWith('#')).map(normalizeMediaProxyTemplate);
  return [...new Set(templates.filter(Boolean))].slice(0, MAX_PROXIES);
}

/** The URL through the proxy, or unchanged when it can't or needn't be proxied. */
export function proxyMediaUrl(url: string, template: string): string {
  const address = template && !isInlineMediaUrl(url) ? absoluteMediaUrl(url) : undefined;
  if (!address) return url;
  return urlHostname(address) === proxyHostname(template) ? address : throughProxy(address, template);
}

/**
 * The URL through each proxy. A URL always starts with the same proxy, which then has it cached, while different URLs
 * are spread over all proxies.
 */
export function proxyCandidatesFor(url: string, templates: readonly string[]): string[] {
  const host = urlHostname(url);
  if (host && templates.some((template) => proxyHostname(template) === host)) return [url];
  const start = host ? fnv1a32(url) % templates.length : 0;
  const inTurn = [...templates.slice(start), ...templates.slice(0, start)];
  return inTurn.map((template) => throughProxy(url, template));
}

const throughProxy = (url: string, template: string): string =>
  fillUrlTemplate(template, { href: withoutFragment(url) });

const proxyHostname = (template: string): string | undefined =>
  urlHostname(fillUrlTemplate(template, { href: PROBE_URL }));
