import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';
import { QUOTE_SOURCE } from '../../dom-attributes.ts';
import { locateQuote } from './locate-quote.ts';
import { extractQuoteText, rangeForQuoteOffsets } from './quote-text.ts';

const HIGHLIGHT_MS = 3_000;
/** Styled in the style sheet. */
const HIGHLIGHT_NAME = 'ostrel-quote';

let removal: ReturnType<typeof setTimeout> | undefined;

/** Highlights the quoted words in the message's element, if they are still there. */
export function highlightQuote(element: Element, quote: ReplyQuote): void {
  const range = findQuote(element, quote);
  if (!range || !globalThis.CSS?.highlights) return;
  CSS.highlights.set(HIGHLIGHT_NAME, new Highlight(range));
  clearTimeout(removal);
  removal = setTimeout(() => CSS.highlights.delete(HIGHLIGHT_NAME), HIGHLIGHT_MS);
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
