/*
 * Lets the messages inside it be chosen by pointer or keyboard, while the selection itself stays
 * with the parent, which receives each new set through `onChange`. A press on a message starts a
 * drag held in a ref; every move, and every frame in which the list scrolls at its edge,
 * recomputes the whole selection from that drag and the rows now in the DOM. The handlers run in
 * the capture phase, so that while `active` is set a press on a message doesn't reach the
 * message's own handlers. The context passes the same state down to the messages.
 */
import { useEffect, useEffectEvent, useRef, type MouseEvent, type PointerEvent, type ReactNode } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { EVENT_ID, SELECTABLE_MESSAGE } from '../../dom-attributes.ts';
import { scrollableAncestor } from '../scroll/flash-message-highlight.ts';
import { dragSelection, MessageSelectionContext } from './message-selection.ts';

/** This close to an edge of the list a drag scrolls it, by so much in each frame. */
const SCROLL_EDGE_PX = 48;
const SCROLL_PX = 12;

/**
 * The anchor is kept as an id, not as an index or element, because rows can be added or replaced
 * while the list scrolls.
 */
interface Drag {
  readonly pointerId: number;
  readonly anchorId: string;
  readonly initial: ReadonlySet<string>;
  readonly area: Element | undefined;
  y: number;
}

export interface MultiSelectAreaProps {
  readonly active: boolean;
  readonly selected: ReadonlySet<string>;
  readonly onChange: (selected: ReadonlySet<string>) => void;
  /** Of each message's checkbox. */
  readonly label: string;
  readonly children: ReactNode;
}

/** Around a timeline whose messages can be chosen by pressing them or by dragging across them. */
export function MultiSelectArea({ active, selected, onChange, label, children }: MultiSelectAreaProps) {
  const wrapper = useRef<HTMLDivElement>(null);
  const drag = useRef<Drag | undefined>(undefined);

  const apply = () => {
    if (!drag.current || !wrapper.current) return;
    const { anchorId, initial, y } = drag.current;
    const rows = [...wrapper.current.querySelectorAll(`[${SELECTABLE_MESSAGE}]`)];
    const ids = rows.map(idOf);
    const [anchor, current] = [ids.indexOf(anchorId), rowAt(rows, y)];
    // Nothing changes if the anchor's row is no longer rendered, since `indexOf` then gives -1.
    if (anchor >= 0 && current >= 0) onChange(dragSelection(initial, ids, anchor, current));
  };
  const applyAfterScroll = useEffectEvent(apply);

  useEffect(() => {
    if (!active) return undefined;
    let frame = 0;
    const scroll = () => {
      // When the list scrolls under a resting pointer, no move event need follow, so the selection
      // is updated from here.
      if (drag.current && scrollAtEdge(drag.current)) applyAfterScroll();
      frame = requestAnimationFrame(scroll);
    };
    scroll();
    return () => {
      cancelAnimationFrame(frame);
      drag.current = undefined;
    };
  }, [active]);

  const begin = (event: PointerEvent<HTMLDivElement>) => {
    const row = active && event.button === 0 ? selectableRow(event) : null;
    if (!row) return;
    take(event);
    const { pointerId, clientY: y } = event;
    // `initial` stays fixed for the whole drag, so shrinking the range undoes its effect. With c
    // selected, dragging from a to c gives a, b, c; going back to a gives a, c.
    drag.current = { pointerId, anchorId: idOf(row), initial: new Set(selected), area: scrollableAncestor(row), y };
    event.currentTarget.setPointerCapture(pointerId);
    apply();
  };
  const move = (event: PointerEvent) => {
    // Ignores other fingers, and also pointers that move while no drag is running.
    if (drag.current?.pointerId !== event.pointerId) return;
    take(event);
    drag.current.y = event.clientY;
    apply();
  };
  const end = (event: PointerEvent<HTMLDivElement>) => {
    if (drag.current?.pointerId !== event.pointerId) return;
    take(event);
    drag.current = undefined;
    event.currentTarget.releasePointerCapture(event.pointerId);
  };
  const click = (event: MouseEvent) => {
    const row = active ? selectableRow(event) : null;
    if (!row) return;
    take(event);
    // The pointer has done its part already; a click without one comes from the keyboard.
    if (event.detail === 0) onChange(dragSelection(selected, [idOf(row)], 0, 0));
  };

  return (
    <MessageSelectionContext value={{ active, selected, label }}>
      <div
        ref={wrapper}
        className={cn('contents', active && 'select-none')}
        onPointerDownCapture={begin}
        onPointerMoveCapture={move}
        onPointerUpCapture={end}
        onPointerCancelCapture={() => (drag.current = undefined)}
        onClickCapture={click}
      >
        {children}
      </div>
    </MessageSelectionContext>
  );
}

const idOf = (row: Element): string => row.getAttribute(EVENT_ID) ?? '';

const selectableRow = ({ target }: { readonly target: EventTarget }): Element | null =>
  target instanceof Element ? target.closest(`[${SELECTABLE_MESSAGE}]`) : null;

function take(event: PointerEvent | MouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

/** The row at this height, or the one at the end beyond which the pointer is. */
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
  // At the end of the scroll range the browser clamps `scrollTop`. From 5 the first step up
  // reaches 0 and returns true; the next stays at 0 and returns false, which spares a needless
  // update.
  return area.scrollTop !== before;
}
