import { useEffect, useLayoutEffect, useState, type PointerEvent, type RefObject } from 'react';
import { createPressDrag, type PressDragOptions, type PressDragState } from './press-drag.ts';

export interface UsePressDragOptions<Item> extends PressDragOptions<Item> {
  /** Set to the list's element by `attachContainer`. */
  readonly containerRef?: RefObject<HTMLElement | null>;
}

/**
 * Makes the rows of a scrolling list movable by mouse or touch. Use `begin(row)` as each row's pointer-down handler,
 * `panFrom` as that of the empty area and `attachContainer` as the list's ref; click handlers must check
 * `shouldSuppressClick` first.
 */
export function usePressDrag<Item>(options: UsePressDragOptions<Item>) {
  const { containerRef } = options;
  const [{ source, armed }, setState] = useState<PressDragState<Item>>({ source: undefined, armed: undefined });
  const [engine] = useState(() => createPressDrag(options, setState));
  useLayoutEffect(() => engine.configure(options));
  useEffect(() => engine.release, [engine]);

  return {
    attachContainer: (element: HTMLElement | null) => {
      if (!element) return undefined;
      if (containerRef) containerRef.current = element;
      const release = engine.attachContainer(element);
      return () => {
        release();
        if (containerRef) containerRef.current = null;
      };
    },
    attachPanSurface: (element: HTMLElement | null) => (element ? engine.attachPanSurface(element) : undefined),
    begin: (item: Item) => (event: PointerEvent) => engine.begin(event.nativeEvent, item),
    /** The same for lists with one shared handler for all rows. */
    press: engine.begin,
    panFrom: (event: PointerEvent) => engine.panFrom(event.nativeEvent),
    source,
    dragging: source !== undefined,
    shouldSuppressClick: engine.shouldSuppressClick,
    armed,
    arm: engine.arm,
    disarm: engine.disarm,
  };
}
