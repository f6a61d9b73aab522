import { useEffect, useLayoutEffect, useState, type PointerEvent, type RefObject } from 'react';
import { createPressDrag, type PressDragOptions, type PressDragState } from './press-drag.ts';

export interface UsePressDragOptions<Item> extends PressDragOptions<Item> {
  /** Set to the list that `attachContainer` gets. */
  readonly containerRef?: RefObject<HTMLElement | null>;
}

/**
 * Moves the rows of a scrolling list by mouse or finger. `begin(row)` goes on each row's pointer-down, `panFrom` on that
 * of the empty space, `attachContainer` is the `ref` of the list; click handlers ask `shouldSuppressClick` first.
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
    /** The same for a list that hears all its rows itself. */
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
