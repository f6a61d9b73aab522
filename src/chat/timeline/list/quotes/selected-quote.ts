// Finds out which part of which message is selected.
import { EVENT_ID, QUOTE_EVENT, QUOTE_SOURCE } from '../../dom-attributes.ts';
import type { ReplyQuote, ReplyTarget } from '#src/chat/timeline/fold/types.ts';
import { sanitizeQuote } from './quote-tag.ts';
import { extractQuoteText, pointToQuoteOffset } from './quote-text.ts';

/**
 * The message body that contains the selection. A selection may extend beyond the body if it includes no other text.
 */
export function quoteSourceForRange(range: Range): Element | undefined {
  const [start, end] = [closestElement(range.startContainer), closestElement(range.endContainer)].map((element) =>
    element?.closest(`[${QUOTE_SOURCE}]`),
  );
  if (start && start === end) return start;
  return [start, end].find((source): source is Element => !!source && isOnlyTextOf(source, range));
}

function isOnlyTextOf(source: Element, range: Range): boolean {
  const message = source.closest(`[${EVENT_ID}]`);
  if (message?.contains(range.startContainer) && message.contains(range.endContainer)) return true;
  const letters = (part: Range) => part.toString().replace(/\s/g, '');
  return letters(range) === letters(clipRangeTo(range, source));
}

/** The part of the range that lies within the element. */
function clipRangeTo(range: Range, element: Element): Range {
  const inside = document.createRange();
  inside.selectNodeContents(element);
  const clipped = range.cloneRange();
  if (range.compareBoundaryPoints(Range.START_TO_START, inside) < 0) clipped.setStart(element, 0);
  if (range.compareBoundaryPoints(Range.END_TO_END, inside) > 0) clipped.setEnd(element, element.childNodes.length);
  return clipped;
}

export function quoteFromRange(source: Element, range: Range): ReplyQuote | undefined {
  const extracted = extractQuoteText(source);
  const start = pointToQuoteOffset(source, extracted, range.startContainer, range.startOffset, false);
  const end = pointToQuoteOffset(source, extracted, range.endContainer, range.endOffset, true);
  return end > start ? sanitizeQuote({ text: extracted.text.slice(start, end), start, end }) : undefined;
}

/** The selected range, or `undefined` if the selection is empty. */
export function selectedRange(): Range | undefined {
  const selection = getSelection();
  return selection && !selection.isCollapsed && selection.rangeCount > 0 ? selection.getRangeAt(0) : undefined;
}

export function selectedQuoteFor(eventId: string): ReplyQuote | undefined {
  const range = selectedRange();
  const source = range && quoteSourceForRange(range);
  return source?.getAttribute(QUOTE_EVENT) === eventId ? quoteFromRange(source, range as Range) : undefined;
}

/** If part of the message is selected, the reply quotes that part. */
export function attachSelectedQuote<Target extends ReplyTarget>(target: Target): Target {
  const replyQuote = selectedQuoteFor(target.id);
  return replyQuote ? { ...target, replyQuote } : target;
}

const closestElement = (node: Node): Element | null => (node instanceof Element ? node : node.parentElement);
