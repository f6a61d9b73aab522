const MEDIA_URL =
  /https?:\/\/\S+?\.(?:png|jpe?g|gif|webp|avif|bmp|svg|hei[cf]|mp4|webm|mov|m4v|avi|mkv|ogv|mp3|m4a|wav|og[ga]|opus|flac)(?:[?#]\S*)?(?=\s|$)/gi;
/** More of a text than anybody sees of its summary, and as much as these patterns may take their time for. */
const MAX_READ = 5_000;
const WORD_SHARE = 0.6;

/** What a text says at its beginning, in one line without any marks. */
export function markdownToPlainSummary(
  text: string,
  max = 120,
): { readonly text: string; readonly truncated: boolean } {
  const plain = text
    .slice(0, MAX_READ)
    .replace(/\r\n?/g, '\n')
    .replace(/<!--[^]*?(?:-->|$)/g, ' ')
    .replace(/<video\b[^>]*>(?:[^<]*<\/video>)?/gi, ' ')
    .replace(/<\/?[a-z][^<>]*>/gi, ' ')
    .replace(/!\[[^\]\n]*\]\([^()\n]*\)/g, ' ')
    .replace(/\[([^\]\n]*)\]\([^()\n]*\)/g, '$1')
    .replace(MEDIA_URL, ' ')
    .replace(/^[ \t]*(?:`{3}|~{3}).*$/gm, ' ')
    .replace(/^[ \t]*(?:>[ \t]*)+/gm, '')
    .replace(/^[ \t]*(?:#{1,6}|[-*+]|\d+[.)])[ \t]+/gm, '')
    .replace(/^[ \t]*(?:(?:[-*_][ \t]*){3,}|\|?[ \t:|-]{3,}\|?)$/gm, ' ')
    .replace(/\*\*|__|~~|`+/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  if (plain.length <= max) return { text: plain, truncated: false };
  const cut = plain.slice(0, max);
  const lastBlank = cut.lastIndexOf(' ');
  const words = lastBlank > max * WORD_SHARE ? cut.slice(0, lastBlank) : cut;
  return { text: `${words.trim()}…`, truncated: true };
}
