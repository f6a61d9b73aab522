// A media proxy fetches images for the user, so that other servers never see the user's IP address.
import { getBuildConfig } from '../config/build-config.ts';
import { fnv1a32 } from '../fnv1a.ts';
import { withoutFragment } from '../urls/parse-url.ts';
import { sanitizeUrl } from '../urls/sanitize-url.ts';
import { absoluteMediaUrl, isInlineMediaUrl, urlHostname } from './media-urls.ts';
import { fillUrlTemplate } from './url-template.ts';

const MAX_PROXIES = 32;
/** Any URL works here. It fills in a template, to check it and to find its host. */
const PROBE_URL = 'https://probe.invalid/x';

/** Adds the placeholder for the image's URL if it is missing. Empty if the text isn't an http(s) URL. */
export function normalizeMediaProxyTemplate(text: string | undefined): string {
  const template = text?.trim() ?? '';
  if (!sanitizeUrl(fillUrlTemplate(template, { href: PROBE_URL }))) return '';
  if (/\{\+?href\}/.test(template)) return template;
  return template + (template.endsWith('=') ? '{href}' : '{+href}');
}

/** This deployment's proxy, which users can enable; empty if there is none. */
export const DEFAULT_MEDIA_PROXY = normalizeMediaProxyTemplate(getBuildConfig('MEDIA_PROXY'));

/** Parses templates separated by line breaks or commas. Entries that start with "#" are comments. */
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
