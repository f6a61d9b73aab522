import { parseUrl } from '#src/core/urls/parse-url.ts';

const INVISIBLE = /[\p{Default_Ignorable_Code_Point}\p{Bidi_Control}]/gu;

/**
 * The URL as shown to people. If it disguises its host, by a user name in front or by similar-looking letters, returns
 * the normalised form that browsers use.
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

/** Matches text that looks like a URL, in any script: with a scheme, or with something after its host. */
const NAMES_ADDRESS = /\p{L}:[/⁄∕／]{2}|[^\s./][.．。｡․܁܂꘎ꓸ٠۰][\p{L}-]{2,}(?::\d+)?[/⁄∕／?#]\S/u;

/** The text of a link. If it looks like a URL, it is replaced or followed by the link's real target. */
export function shownLinkWords(words: string, href: string): string {
  if (!NAMES_ADDRESS.test(words.replace(INVISIBLE, ''))) return words;
  const address = shownAddress(href);
  if (!/\s/.test(words.trim())) return address;
  return words.split(/\s+/).includes(address) ? words : `${words} (${address})`;
}
