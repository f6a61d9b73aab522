// Finds a quote again in a message that may have been edited since.
import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';

/** Where the quote begins and ends in the message's text; nothing when it is gone. */
export function locateQuote(text: string, quote: ReplyQuote): readonly [start: number, end: number] | undefined {
  if (!quote.text) return undefined;
  const hint = quote.start ?? 0;
  if (quote.start !== undefined && text.startsWith(quote.text, hint)) return [hint, hint + quote.text.length];
  const found = nearestOccurrence(text, quote.text, hint);
  if (found !== undefined) return [found, found + quote.text.length];

  // Other line breaks than at the time of the reply.
  const collapsed = collapseSpaces(text);
  const words = collapseSpaces(quote.text).text.trim();
  const at = words ? nearestOccurrence(collapsed.text, words, hint, collapsed.places) : undefined;
  if (at === undefined) return undefined;
  const [first = 0, last = 0] = [collapsed.places[at], collapsed.places[at + words.length - 1]];
  return [first, last + 1];
}

/** Distances are measured through `places` where the text is a shortened copy. The first of two equal ones wins. */
function nearestOccurrence(text: string, needle: string, hint: number, places?: readonly number[]): number | undefined {
  let nearest: number | undefined;
  let least = Infinity;
  for (let at = text.indexOf(needle); at >= 0; at = text.indexOf(needle, at + 1)) {
    const distance = Math.abs((places?.[at] ?? at) - hint);
    if (distance >= least) break; // they only go on further away
    [nearest, least] = [at, distance];
  }
  return nearest;
}

/** Every run of white space as one blank, with the place that each character had before. */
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
