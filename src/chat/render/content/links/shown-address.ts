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
