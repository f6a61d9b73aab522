const MEDIA_URL =
  /https?:\/\/\S+?\.(?:png|jpe?g|gif|webp|avif|bmp|svg|hei[cf]|mp4|webm|mov|m4v|avi|mkv|ogv|mp3|m4a|wav|og[ga]|opus|flac)(?:[?#]\S*)?(?=\s|$)/gi;
/** Enough for any summary, and short enough for the patterns below to stay fast. */
const MAX_READ = 5_000;
const WORD_SHARE = 0.6;

/** The beginning of a text in one line, without markup. */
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
