import { useEffect, useRef, useState, type CSSProperties, type KeyboardEvent, type PointerEvent } from 'react';
import { moveArrayItem, sortableOffset, sortableShift, sortableTarget, type SortableBox } from './sortable-rules.ts';

/** The pointer moves a little during a click. */
const MOUSE_SLOP_PX = 5;
const TOUCH_SLOP_PX = 10;

interface Drag {
  readonly from: number;
  readonly to: number;
  readonly deltaPx: number;
  readonly shiftPx: number;
}

/**
 * Lets the user reorder a short row by pointer or arrow keys. When an item is dropped, `onSort` receives the new order.
 */
export function useSortable<Item>(items: readonly Item[], onSort: (items: Item[]) => void, isDisabled = false) {
  const elements = useRef<(HTMLElement | null)[]>([]);
  const [drag, setDrag] = useState<Drag>();
  const press = useRef<AbortController>(undefined);
  useEffect(() => () => press.current?.abort(), []);

  const sort = (from: number, to: number) => {
    if (from !== to && to >= 0 && to < items.length) onSort(moveArrayItem(items, from, to));
  };

  const begin = (from: number, event: PointerEvent) => {
    const { button, clientX: startX, pointerId, pointerType } = event;
    if (isDisabled || button !== 0 || !isInside(event)) return;
    press.current?.abort();
    const end = new AbortController();
    press.current = end;
    const slopPx = pointerType === 'mouse' ? MOUSE_SLOP_PX : TOUCH_SLOP_PX;
    let boxes: readonly SortableBox[] = [];
    let to = from;
    const listen = (
      name: 'pointermove' | 'pointerup' | 'pointercancel',
      act: (event: globalThis.PointerEvent) => void,
    ) => window.addEventListener(name, (event) => event.pointerId === pointerId && act(event), { signal: end.signal });

    listen('pointermove', ({ clientX }) => {
      const deltaPx = clientX - startX;
      if (boxes.length === 0) {
        if (Math.abs(deltaPx) < slopPx) return;
        boxes = elements.current.slice(0, items.length).map(boxOf);
      }
      to = sortableTarget(boxes, from, deltaPx);
      setDrag({ from, to, deltaPx, shiftPx: sortableShift(boxes, from) });
    });
    listen('pointerup', () => {
      end.abort();
      if (boxes.length === 0) return;
      swallowClick();
      setDrag(undefined);
      sort(from, to);
    });
    listen('pointercancel', () => {
      end.abort();
      setDrag(undefined);
    });
    // Prevents the browser's own dragging of images.
    window.addEventListener('dragstart', (event) => event.preventDefault(), { capture: true, signal: end.signal });
  };

  return {
    /** Props for each item's element. */
    itemProps: (index: number) => ({
      ref: (element: HTMLElement | null) => void (elements.current[index] = element),
      'aria-roledescription': isDisabled ? undefined : 'sortable',
      style: styleOf(index, drag),
      onPointerDown: (event: PointerEvent) => begin(index, event),
      onKeyDown: (event: KeyboardEvent) => {
        const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
        if (isDisabled || !step || !items[index + step] || !isInside(event)) return;
        event.preventDefault();
        event.stopPropagation();
        sort(index, index + step);
      },
    }),
    /** The index of the item that is being dragged. */
    dragged: drag?.from,
  };
}

/** Events from popups that an item has opened, such as a picker, bubble to it through React. */
const isInside = ({ currentTarget, target }: PointerEvent | KeyboardEvent): boolean =>
  currentTarget.contains(target as Node);

function boxOf(element: HTMLElement | null): SortableBox {
  const { left = 0, width = 0 } = element?.getBoundingClientRect() ?? {};
  return { start: left, size: width };
}

function styleOf(index: number, drag: Drag | undefined): CSSProperties {
  const touchAction = 'none';
  if (!drag) return { touchAction };
  const { deltaPx, from, shiftPx, to } = drag;
  if (index === from) return { touchAction, translate: `${deltaPx}px`, zIndex: 1 };
  return {
    touchAction,
    translate: `${sortableOffset(index, from, to, shiftPx)}px`,
    transition: 'translate 200ms ease',
  };
}

/** Swallows the click that follows a drop. */
function swallowClick(): void {
  const end = new AbortController();
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  window.addEventListener('click', swallow, { capture: true, signal: end.signal });
  setTimeout(() => end.abort());
}
