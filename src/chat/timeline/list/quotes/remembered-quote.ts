// A reply line and the message that it leads to are drawn by different components. What was quoted waits here for the
// jump between them.
import { deviceMs } from '#src/core/clock.ts';
import { QUOTE_SOURCE } from '../../dom-attributes.ts';
import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';
import { locateQuote } from './locate-quote.ts';
import { extractQuoteText, rangeForQuoteOffsets } from './quote-text.ts';

const REMEMBER_MS = 15_000;
const HIGHLIGHT_MS = 3_000;
/** Its look stands in the style sheet. */
const HIGHLIGHT_NAME = 'ostrel-quote';

let remembered: { readonly quote: ReplyQuote; readonly untilMs: number } | undefined;
let removal: ReturnType<typeof setTimeout> | undefined;

/** Called just before a jump to the quoted message; without a quote it forgets an earlier one. */
export function rememberCopiedQuote(quote: ReplyQuote | undefined): void {
  remembered = quote && { quote, untilMs: deviceMs() + REMEMBER_MS };
}

/** Marks the remembered quote in the element that a jump has led to. False when there is none to be found. */
export function applyRememberedQuoteHighlight(element: Element): boolean {
  const taken = remembered;
  remembered = undefined;
  if (!taken || deviceMs() >= taken.untilMs) return false;
  const range = findQuote(element, taken.quote);
  if (range && globalThis.CSS?.highlights) highlight(range);
  return range !== undefined;
}

function findQuote(element: Element, quote: ReplyQuote): Range | undefined {
  const selector = `[${QUOTE_SOURCE}]`;
  for (const source of element.matches(selector) ? [element] : element.querySelectorAll(selector)) {
    const extracted = extractQuoteText(source);
    const place = locateQuote(extracted.text, quote);
    const range = place && rangeForQuoteOffsets(extracted, ...place);
    if (range) return range;
  }
  return undefined;
}

function highlight(range: Range): void {
  CSS.highlights.set(HIGHLIGHT_NAME, new Highlight(range));
  clearTimeout(removal);
  removal = setTimeout(() => CSS.highlights.delete(HIGHLIGHT_NAME), HIGHLIGHT_MS);
}
