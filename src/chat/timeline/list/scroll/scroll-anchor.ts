// Keeps what the reader looks at where it is while rows above it come, go and grow.
import { MESSAGE_TEXT, SCROLL_ANCHOR } from '../../dom-attributes.ts';

/** More than one, since the topmost row may be the one that goes. */
const KEPT_ROWS = 4;
/** Less is not worth a write. */
const MIN_MOVE_PX = 0.5;

interface AnchoredRow {
  readonly element: Element;
  readonly key: string;
  /** Of its text, from the upper edge of the scroll area. */
  readonly offsetPx: number;
}

/** The rows at the top of the view, in their order. */
export type ScrollAnchor = readonly AnchoredRow[];

/** Within the range that can be scrolled; some browsers pull the content further for a moment. */
export const clampedScrollTop = (area: Element): number =>
  Math.min(Math.max(area.scrollTop, 0), Math.max(0, area.scrollHeight - area.clientHeight));

export const distanceFromBottom = (area: Element): number =>
  Math.max(0, area.scrollHeight - clampedScrollTop(area) - area.clientHeight);

/** Nothing when no row reaches below the upper edge. The previous anchor spares the search from the first row on. */
export function captureScrollAnchor(
  area: Element,
  content: Element,
  previous?: ScrollAnchor,
): ScrollAnchor | undefined {
  const edgePx = area.getBoundingClientRect().top;
  let row = firstRowBelow(edgePx, content, previous);
  const rows: AnchoredRow[] = [];
  for (; row && rows.length < KEPT_ROWS; row = siblingRow(row, 'next')) {
    rows.push({ element: row, key: keyOf(row), offsetPx: textTopOf(row) - edgePx });
  }
  return rows.length > 0 ? rows : undefined;
}

/** Names the row into which the row with a key has been folded. */
export type FindFold = (key: string) => string | undefined;

/**
 * Puts a row that is still there back to its place. False when none of them is. What the reader has pressed stays under
 * the finger.
 */
export function restoreScrollAnchor(
  area: Element,
  content: Element,
  anchor: ScrollAnchor,
  foldOf?: FindFold,
  pressed: Node | null = null,
): boolean {
  const rows = anchor.filter((each) => isStillThere(each, content));
  // A card at the upper edge can grow, whose message has gone out of view: what is read then begins below it.
  const isRead = ({ element, offsetPx }: AnchoredRow) =>
    element.contains(pressed) || (offsetPx >= 0 && offsetPx < area.clientHeight / 2);
  const row = rows.find(isRead) ?? rows[0] ?? findFoldedRow(content, anchor, foldOf);
  if (!row) return false;
  const offsetPx = textTopOf(row.element) - area.getBoundingClientRect().top;
  const movedPx = offsetPx - row.offsetPx;
  if (Math.abs(movedPx) >= MIN_MOVE_PX) area.scrollTop = clampedScrollTop(area) + movedPx;
  return true;
}

/** An older page can show that the messages in view are copies, and then one row stands for all of them. */
function findFoldedRow(content: Element, anchor: ScrollAnchor, foldOf?: FindFold): AnchoredRow | undefined {
  for (const row of anchor) {
    const key = foldOf?.(row.key);
    const element = key && content.querySelector(`[${SCROLL_ANCHOR}="${CSS.escape(key)}"]`);
    if (element) return { ...row, element };
  }
  return undefined;
}

function firstRowBelow(edgePx: number, content: Element, previous: ScrollAnchor = []): Element | undefined {
  const known = previous.find((each) => isStillThere(each, content))?.element;
  const isBelow = (row: Element) => row.getBoundingClientRect().bottom > edgePx;
  if (!known) return [...content.querySelectorAll(`[${SCROLL_ANCHOR}]`)].find(isBelow);
  let row: Element | undefined = known;
  while (row && !isBelow(row)) row = siblingRow(row, 'next');
  for (let above = row && siblingRow(row, 'previous'); above && isBelow(above); above = siblingRow(above, 'previous')) {
    row = above;
  }
  return row;
}

function siblingRow(row: Element, side: 'next' | 'previous'): Element | undefined {
  let sibling: Element | null = row;
  do sibling = side === 'next' ? sibling.nextElementSibling : sibling.previousElementSibling;
  while (sibling && !sibling.hasAttribute(SCROLL_ANCHOR));
  return sibling ?? undefined;
}

const isStillThere = ({ element, key }: AnchoredRow, content: Element): boolean =>
  content.contains(element) && keyOf(element) === key;

/** The name above a message goes when an older one of its author arrives. */
const textTopOf = (row: Element): number => (row.querySelector(`[${MESSAGE_TEXT}]`) ?? row).getBoundingClientRect().top;

const keyOf = (row: Element): string => row.getAttribute(SCROLL_ANCHOR) ?? '';
