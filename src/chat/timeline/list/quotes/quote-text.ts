// The text of a message as it is rendered, and the mapping between positions in it and DOM positions.
import { MATH_SOURCE, QUOTE_SKIP } from '../../dom-attributes.ts';

const SKIPPED = `button, [aria-hidden="true"], [${QUOTE_SKIP}]`;
const BLOCKS = new Set('P DIV LI TR PRE BLOCKQUOTE H1 H2 H3 H4 H5 H6 UL OL TABLE HR FIGURE'.split(' '));

/** The part of the text that comes from one node. */
export interface QuoteTextSegment {
  readonly node: Node;
  readonly start: number;
  readonly end: number;
  /** A formula or an image, which can only be quoted as a whole. */
  readonly atomic: boolean;
}

export interface QuoteSourceText {
  readonly text: string;
  readonly segments: readonly QuoteTextSegment[];
}

export function extractQuoteText(source: Element): QuoteSourceText {
  const segments: QuoteTextSegment[] = [];
  let text = '';
  const add = (node: Node, piece: string, atomic: boolean) => {
    if (!piece) return;
    segments.push({ node, start: text.length, end: text.length + piece.length, atomic });
    text += piece;
  };
  const breakLine = () => {
    if (text && !text.endsWith('\n')) text += '\n';
  };
  const visit = (node: Node): void => {
    if (node.nodeType === Node.TEXT_NODE) return add(node, node.nodeValue ?? '', false);
    if (!(node instanceof Element) || node.matches(SKIPPED)) return;
    if (node.hasAttribute(MATH_SOURCE)) return add(node, node.getAttribute(MATH_SOURCE) ?? '', true);
    if (node instanceof HTMLImageElement) return add(node, node.alt, true);
    if (node.tagName === 'BR') text += '\n';
    const isBlock = BLOCKS.has(node.tagName);
    if (isBlock) breakLine();
    node.childNodes.forEach(visit);
    if (isBlock) breakLine();
    if ((node.tagName === 'TD' || node.tagName === 'TH') && node.nextElementSibling) text += '\t';
  };
  source.childNodes.forEach(visit);
  return { text, segments };
}

/** Converts one end of a selection to a position in the text. */
export function pointToQuoteOffset(
  source: Element,
  { text, segments }: QuoteSourceText,
  node: Node,
  offset: number,
  isEnd: boolean,
): number {
  const point = document.createRange();
  point.setStart(node, offset);
  if (!source.contains(node)) return point.comparePoint(source, 0) > 0 ? 0 : text.length;
  for (const segment of segments) {
    if (segment.atomic && segment.node.contains(node)) return isEnd ? segment.end : segment.start;
    if (segment.node === node) return segment.start + Math.min(offset, segment.end - segment.start);
  }
  const next = segments.find((segment) => point.comparePoint(...placeOf(segment.node)) >= 0);
  return next?.start ?? text.length;
}

/** The DOM range of the text from `start` to `end`; `undefined` if it is empty. */
export function rangeForQuoteOffsets({ segments }: QuoteSourceText, start: number, end: number): Range | undefined {
  const last = segments.at(-1);
  const first = segments.find((segment) => start < segment.end) ?? last;
  const final = segments.find((segment) => end <= segment.end) ?? last;
  if (!last || !first || !final) return undefined;
  const range = document.createRange();
  range.setStart(...pointIn(first, start, false));
  range.setEnd(...pointIn(final, end, true));
  return range.collapsed ? undefined : range;
}

function pointIn(segment: QuoteTextSegment, offset: number, isEnd: boolean): [Node, number] {
  const { node, start, end, atomic } = segment;
  if (!atomic) return [node, Math.min(Math.max(0, offset - start), end - start)];
  const [parent, index] = placeOf(node);
  return [parent, offset >= end || (isEnd && offset > start) ? index + 1 : index];
}

/** The DOM position just before a node. */
function placeOf(node: Node): [Node, number] {
  const parent = node.parentNode ?? node;
  return [parent, [...parent.childNodes].indexOf(node as ChildNode)];
}
