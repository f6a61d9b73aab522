// Finds a quote in a message that may have been edited since.
import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';

/** Start and end of the quote in the message's text; `undefined` if it is gone. */
export function locateQuote(text: string, quote: ReplyQuote): readonly [start: number, end: number] | undefined {
  if (!quote.text) return undefined;
  const hint = quote.start ?? 0;
  if (quote.start !== undefined && text.startsWith(quote.text, hint)) return [hint, hint + quote.text.length];
  const found = nearestOccurrence(text, quote.text, hint);
  if (found !== undefined) return [found, found + quote.text.length];

  // The line breaks may differ from those at the time of the reply.
  const collapsed = collapseSpaces(text);
  const words = collapseSpaces(quote.text).text.trim();
  const at = words ? nearestOccurrence(collapsed.text, words, hint, collapsed.places) : undefined;
  if (at === undefined) return undefined;
  const [first = 0, last = 0] = [collapsed.places[at], collapsed.places[at + words.length - 1]];
  return [first, last + 1];
}

/**
 * The occurrence nearest to the hint; of two equally near, the first. `places` maps positions in a shortened text to
 * those in the original.
 */
function nearestOccurrence(text: string, needle: string, hint: number, places?: readonly number[]): number | undefined {
  let nearest: number | undefined;
  let least = Infinity;
  for (let at = text.indexOf(needle); at >= 0; at = text.indexOf(needle, at + 1)) {
    const distance = Math.abs((places?.[at] ?? at) - hint);
    if (distance >= least) break; // all further ones are more distant
    [nearest, least] = [at, distance];
  }
  return nearest;
}

/** Replaces each run of white space with one space, and returns the original position of each character. */
function collapseSpaces(text: string): { readonly text: string; readonly places: readonly number[] } {
  const places: number[] = [];
  let collapsed = '';
  for (const piece of text.matchAll(/\s+|\S+/g)) {
    const isSpace = /^\s/.test(piece[0]);
    collapsed += isSpace ? ' ' : piece[0];
    for (let unit = 0; unit < (isSpace ? 1 : piece[0].length); unit++) places.push(piece.index + unit);
  }
  return { text: collapsed, places };
}
