// Escapes untrusted texts for the exported page.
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
/** Doesn't match within a URL. */
const PERSON = /(?<![\w/=:])(?:nostr:)?(?:npub1|nprofile1)[02-9ac-hj-np-z]+/gi;

export const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (character) => ENTITIES[character]!);

/** Only allows web addresses, since "data:" and "javascript:" links could run code. */
export const exportSafeUrl = sanitizeUrl;

/** For images that load automatically when the file is opened. */
export function exportPictureUrl(text: string | undefined): string | undefined {
  const url = exportSafeUrl(text);
  return url && !isPrivateHost(url) ? url : undefined;
}

/**
 * For a quoted URL in a style sheet. Encodes all characters that could end the string, the rule or the style element.
 */
export const cssSafeUrl = (url: string | undefined): string | undefined =>
  exportPictureUrl(url)?.replace(/[^\w!#$&+,\-./:;=?@[\]~%]/gu, percentEncoded);

/** Not `encodeURIComponent`, because that keeps some characters with a meaning in CSS. */
const percentEncoded = (character: string): string =>
  Array.from(
    new TextEncoder().encode(character),
    (byte) => `%${byte.toString(16).toUpperCase().padStart(2, '0')}`,
  ).join('');

/** Converts the text to HTML and links web addresses. */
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

/** Replaces mentioned public keys by the users' names. */
export const withNames = (model: Pick<HistoryExportModel, 'profiles'>, content: string): string =>
  content.replace(PERSON, (code) => {
    const pubkey = toHexPubkey(code.replace(/^nostr:/i, ''));
    return pubkey ? `@${exportAuthorName(model, pubkey)}` : code;
  });
