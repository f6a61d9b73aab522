// Texts of strangers on their way into the exported page. Whatever somebody has written, it stays text there.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import type { HistoryExportModel } from '../types.ts';

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};
/** Not as a part of an address. */
const PERSON = /(?<![\w/=:])(?:nostr:)?(?:npub1|nprofile1)[02-9ac-hj-np-z]+/gi;

export const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (character) => ENTITIES[character]!);

/** Web addresses only: a "data:" or "javascript:" link of a stranger would be a page of its own. */
export const exportSafeUrl = sanitizeUrl;

/** For what loads by itself as soon as somebody opens the file. */
export function exportPictureUrl(text: string | undefined): string | undefined {
  const url = exportSafeUrl(text);
  return url && !isPrivateHost(url) ? url : undefined;
}

/** For a quoted address in a style sheet: nothing in it can end the quotes, the rule or the sheet. */
export const cssSafeUrl = (url: string | undefined): string | undefined =>
  exportPictureUrl(url)?.replace(/[^\w!#$&+,\-./:;=?@[\]~%]/gu, percentEncoded);

/** `encodeURIComponent` leaves some characters as they are that mean something in style sheets. */
const percentEncoded = (character: string): string =>
  Array.from(
    new TextEncoder().encode(character),
    (byte) => `%${byte.toString(16).toUpperCase().padStart(2, '0')}`,
  ).join('');

/** The text as HTML, with links to the web addresses in it. */
export const linkifyEscaped = (content: string): string =>
  escapeHtml(content)
    .replace(
      /https?:\/\/(?:(?!&(?:lt|gt|quot);)\S)+/g,
      (url) => `<a href="${url}" target="_blank" rel="noopener noreferrer">${url}</a>`,
    )
    .replace(/\r\n?|\n/g, '<br>');

export function exportAuthorName({ profiles }: Pick<HistoryExportModel, 'profiles'>, pubkey: Pubkey): string {
  const name = Object.hasOwn(profiles, pubkey) ? profiles[pubkey]?.name : undefined;
  return name || (pubkey.length > 12 ? `${pubkey.slice(0, 8)}…${pubkey.slice(-4)}` : pubkey);
}

/** People whom the text mentions by their keys, by their names. */
export const withNames = (model: Pick<HistoryExportModel, 'profiles'>, content: string): string =>
  content.replace(PERSON, (code) => {
    const pubkey = toHexPubkey(code.replace(/^nostr:/i, ''));
    return pubkey ? `@${exportAuthorName(model, pubkey)}` : code;
  });
