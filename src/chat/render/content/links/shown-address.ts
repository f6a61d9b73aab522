import { parseUrl } from '#src/core/urls/parse-url.ts';

const INVISIBLE = /[\p{Default_Ignorable_Code_Point}\p{Bidi_Control}]/gu;

/**
 * An address as people read it. One that is written so that its host passes for another, by a login name before it or by
 * letters that look alike, shows in the form in which browsers open it.
 */
export function shownAddress(address: string): string {
  const url = parseUrl(address);
  const text = address.replace(INVISIBLE, '');
  const writtenHost = /^[a-z]+:\/\/([^/?#]*)/i.exec(text)?.[1];
  if (!url || writtenHost === undefined || isPlainHost(writtenHost, url)) return text;
  url.username = '';
  url.password = '';
  return url.href;
}

const isPlainHost = (written: string, { host, hostname }: URL): boolean =>
  written.toLowerCase() === host || written.toLowerCase().replace(/:\d+$/, '') === hostname;

/** An address with its scheme, or with something behind its host, whatever script its letters and dots are from. */
const NAMES_ADDRESS = /\p{L}:[/⁄∕／]{2}|[^\s./][.．。｡․܁܂꘎ꓸ٠۰][\p{L}-]{2,}(?::\d+)?[/⁄∕／?#]\S/u;

/** The words of a link. Those that name an address can't be taken for where it leads: that stands there, too. */
export function shownLinkWords(words: string, href: string): string {
  if (!NAMES_ADDRESS.test(words.replace(INVISIBLE, ''))) return words;
  const address = shownAddress(href);
  if (!/\s/.test(words.trim())) return address;
  return words.split(/\s+/).includes(address) ? words : `${words} (${address})`;
}
