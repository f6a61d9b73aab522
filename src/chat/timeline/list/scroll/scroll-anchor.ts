// Keeps the visible messages in position while rows above them come, go and grow.
import { MESSAGE_TEXT, SCROLL_ANCHOR } from '../../dom-attributes.ts';

/** More than one, because the topmost row itself may be removed. */
const KEPT_ROWS = 4;
/** Smaller movements aren't corrected. */
const MIN_MOVE_PX = 0.5;

interface AnchoredRow {
  readonly element: Element;
  readonly key: string;
  /** Distance of the row's text from the top edge of the scroll area. */
  readonly offsetPx: number;
}

/** The topmost visible rows, in order. */
export type ScrollAnchor = readonly AnchoredRow[];

/** Limited to the scrollable range: some browsers overscroll for a moment. */
export const clampedScrollTop = (area: Element): number =>
  Math.min(Math.max(area.scrollTop, 0), Math.max(0, area.scrollHeight - area.clientHeight));

export const distanceFromBottom = (area: Element): number =>
  Math.max(0, area.scrollHeight - clampedScrollTop(area) - area.clientHeight);

/**
 * `undefined` if no row reaches below the top edge. With the previous anchor, the search needn't start at the first
 * row.
 */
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

/** Returns the key of the row into which the row with this key has been folded. */
export type FindFold = (key: string) => string | undefined;

/**
 * Scrolls so that an anchored row that still exists is back in position. Returns false if none exists. A row that the
 * reader has just pressed takes precedence, so that it stays under the finger.
 */
export function restoreScrollAnchor(
  area: Element,
  content: Element,
  anchor: ScrollAnchor,
  foldOf?: FindFold,
  pressed: Node | null = null,
): boolean {
  const rows = anchor.filter((each) => isStillThere(each, content));
  // A card at the top edge may grow although its message has scrolled out of view. The reader is then reading what
  // begins below it.
  const isRead = ({ element, offsetPx }: AnchoredRow) =>
    element.contains(pressed) || (offsetPx >= 0 && offsetPx < area.clientHeight / 2);
  const row = rows.find(isRead) ?? rows[0] ?? findFoldedRow(content, anchor, foldOf);
  if (!row) return false;
  const offsetPx = textTopOf(row.element) - area.getBoundingClientRect().top;
  const movedPx = offsetPx - row.offsetPx;
  if (Math.abs(movedPx) >= MIN_MOVE_PX) area.scrollTop = clampedScrollTop(area) + movedPx;
  return true;
}

/** An older page can reveal that the visible messages are repetitions, which are then folded into one row. */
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

/** Measures the text because the name above a message disappears when an older message of the same author arrives. */
const textTopOf = (row: Element): number => (row.querySelector(`[${MESSAGE_TEXT}]`) ?? row).getBoundingClientRect().top;

const keyOf = (row: Element): string => row.getAttribute(SCROLL_ANCHOR) ?? '';
