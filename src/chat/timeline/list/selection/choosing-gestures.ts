import { useEffect, useEffectEvent } from 'react';
import { EVENT_ID, SELECTABLE_MESSAGE } from '../../dom-attributes.ts';
import { scrollableAncestor } from '../scroll/flash-message-highlight.ts';
import { dragSelection } from './message-selection.ts';

/** Dragging this close to an edge of the list scrolls it, by `SCROLL_PX` per frame. */
const SCROLL_EDGE_PX = 48;
const SCROLL_PX = 12;

interface Drag {
  readonly pointerId: number;
  readonly anchorId: string;
  readonly initial: ReadonlySet<string>;
  readonly area: Element | undefined;
  y: number;
}

export interface ChoosingGesturesProps {
  readonly selected: ReadonlySet<string>;
  readonly onChange: (selected: ReadonlySet<string>) => void;
}

/** While mounted, pressing messages or dragging across them selects them, anywhere on the page. */
export function ChoosingGestures({ onChange, selected }: ChoosingGesturesProps): null {
  const choose = useEffectEvent(({ anchorId, initial, y }: Drag) => {
    const rows = [...document.querySelectorAll(`[${SELECTABLE_MESSAGE}]`)];
    const ids = rows.map(idOf);
    const [anchor, current] = [ids.indexOf(anchorId), rowAt(rows, y)];
    if (anchor >= 0 && current >= 0) onChange(dragSelection(initial, ids, anchor, current));
  });
  const before = useEffectEvent(() => new Set(selected));
  const toggle = useEffectEvent((id: string) => onChange(dragSelection(selected, [id], 0, 0)));

  useEffect(() => {
    let drag: Drag | undefined;
    let frame = 0;
    const scroll = () => {
      if (drag && scrollAtEdge(drag)) choose(drag);
      frame = requestAnimationFrame(scroll);
    };
    scroll();
    const begin = (event: PointerEvent) => {
      const row = event.button === 0 ? selectableRow(event) : null;
      if (!row) return;
      take(event);
      const { clientY: y, pointerId } = event;
      drag = { pointerId, anchorId: idOf(row), initial: before(), area: scrollableAncestor(row), y };
      // The row may be removed while the list scrolls, which would end the touch.
      document.documentElement.setPointerCapture(pointerId);
      choose(drag);
    };
    const move = (event: PointerEvent) => {
      if (drag?.pointerId !== event.pointerId) return;
      take(event);
      drag.y = event.clientY;
      choose(drag);
    };
    const end = (event: PointerEvent) => {
      if (drag?.pointerId !== event.pointerId) return;
      take(event);
      drag = undefined;
    };
    const click = (event: MouseEvent) => {
      const row = selectableRow(event);
      if (!row) return;
      take(event);
      // Pointer events have already handled the press; a click with detail 0 comes from the keyboard.
      if (event.detail === 0) toggle(idOf(row));
    };
    const stop = new AbortController();
    const first = { capture: true, signal: stop.signal };
    document.addEventListener('pointerdown', begin, first);
    document.addEventListener('pointermove', move, first);
    document.addEventListener('pointerup', end, first);
    document.addEventListener('pointercancel', () => (drag = undefined), first);
    document.addEventListener('click', click, first);
    return () => {
      cancelAnimationFrame(frame);
      stop.abort();
    };
  }, []);
  return null;
}

const idOf = (row: Element): string => row.getAttribute(EVENT_ID) ?? '';

const selectableRow = ({ target }: Event): Element | null =>
  target instanceof Element ? target.closest(`[${SELECTABLE_MESSAGE}]`) : null;

function take(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

/** The index of the row at this height, or of the first or last row if the pointer is beyond them. */
function rowAt(rows: readonly Element[], y: number): number {
  const boxes = rows.map((row) => row.getBoundingClientRect());
  const at = boxes.findIndex(({ top, bottom }) => y >= top && y <= bottom);
  if (at >= 0 || !boxes[0]) return at;
  return y < boxes[0].top ? 0 : boxes.length - 1;
}

function scrollAtEdge({ area, y }: Drag): boolean {
  if (!area) return false;
  const { top, bottom } = area.getBoundingClientRect();
  const before = area.scrollTop;
  if (y < top + SCROLL_EDGE_PX) area.scrollTop -= SCROLL_PX;
  else if (y > bottom - SCROLL_EDGE_PX) area.scrollTop += SCROLL_PX;
  return area.scrollTop !== before;
}
