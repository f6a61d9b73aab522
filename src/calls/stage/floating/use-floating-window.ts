import { type CSSProperties, type KeyboardEvent, type PointerEvent, type RefCallback, useRef, useState } from 'react';
import { useElementSize } from '#src/shell/gestures/use-element-size.ts';
import { useWindowArea } from './use-window-area.ts';
import { clampWindowPosition, clampWindowWidth, placeWindow, WINDOW_SHAPES, windowHeight } from './window-geometry.ts';
import { type FloatingVariant, loadWindowPlace, saveWindowPlace, type WindowPlace } from './window-place.ts';

const KEY_STEP = 24;
const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

type Gesture = 'move' | 'resize';

interface Drag {
  readonly gesture: Gesture;
  readonly pointerId: number;
  readonly startX: number;
  readonly startY: number;
  readonly from: Required<WindowPlace>;
}

export interface FloatingWindow {
  readonly ref: RefCallback<HTMLElement>;
  readonly style: CSSProperties;
  /** Handlers for the element that moves the window, or for the grip that resizes it. */
  readonly handle: (gesture: Gesture) => {
    readonly onPointerDown: (event: PointerEvent<HTMLElement>) => void;
    readonly onPointerMove: (event: PointerEvent<HTMLElement>) => void;
    readonly onPointerUp: (event: PointerEvent<HTMLElement>) => void;
    readonly onPointerCancel: (event: PointerEvent<HTMLElement>) => void;
    readonly onKeyDown: (event: KeyboardEvent<HTMLElement>) => void;
  };
  readonly isExpanded: boolean;
  /** Enlarges the window as far as possible, or restores its size. */
  readonly toggleExpanded: () => void;
}

/** Keeps the window on the screen. It returns to the place that the user chose when the screen has room again. */
export function useFloatingWindow(variant: FloatingVariant, reserve = 0): FloatingWindow {
  const area = useWindowArea(variant, reserve);
  const [wanted, setWanted] = useState(() => loadWindowPlace(variant));
  const [ref, measured] = useElementSize();
  const [widthBefore, setWidthBefore] = useState<number>();
  const drag = useRef<Drag>(undefined);

  const barsHeight = measured.height > 0 ? measured.height - (measured.width * 9) / 16 : undefined;
  const shape = { ...WINDOW_SHAPES[variant], ...(barsHeight !== undefined && { barsHeight }) };
  const fit = (place: WindowPlace, positionIn = clampWindowPosition) => {
    const width = clampWindowWidth(shape, area, place.width);
    return { width, position: positionIn(area, width, windowHeight(width, shape.barsHeight), place.position) };
  };
  const shown = fit(wanted, variant === 'mobile' ? placeWindow : undefined);

  /**
   * Moves or resizes the window from `from` by this distance. When it is resized, the corner opposite the grip stays in
   * place.
   */
  const change = (gesture: Gesture, from: Required<WindowPlace>, byX: number, byY: number): Required<WindowPlace> => {
    const { x = 0, y = 0 } = from.position ?? {};
    if (gesture === 'move') return fit({ width: from.width, position: { x: x + byX, y: y + byY } });
    const width = clampWindowWidth(shape, area, from.width - byX);
    const grown = width - from.width;
    return fit({ width, position: { x: x - grown, y: y - (grown * 9) / 16 } });
  };
  const keep = (place: WindowPlace) => {
    setWanted(place);
    saveWindowPlace(variant, place);
  };

  const end = ({ pointerId }: PointerEvent) => {
    if (drag.current?.pointerId !== pointerId) return;
    drag.current = undefined;
    keep(shown);
  };
  const handle: FloatingWindow['handle'] = (gesture) => ({
    onPointerDown(event) {
      if (event.button !== 0) return;
      event.stopPropagation();
      event.preventDefault();
      event.currentTarget.setPointerCapture(event.pointerId);
      const { pointerId, clientX: startX, clientY: startY } = event;
      drag.current = { gesture, pointerId, startX, startY, from: shown };
    },
    onPointerMove({ pointerId, clientX, clientY }) {
      const current = drag.current;
      if (current?.pointerId !== pointerId) return;
      setWanted(change(gesture, current.from, clientX - current.startX, clientY - current.startY));
    },
    onPointerUp: end,
    onPointerCancel: end,
    onKeyDown(event) {
      const [x, y] = ARROWS[event.key] ?? [];
      if (x === undefined || y === undefined) return;
      event.preventDefault();
      keep(change(gesture, shown, x * KEY_STEP, y * KEY_STEP));
    },
  });

  const largest = clampWindowWidth(shape, area, shape.maxWidth);
  const isExpanded = shown.width >= largest - 1;
  const toggleExpanded = () => {
    setWidthBefore(isExpanded ? undefined : shown.width);
    keep(fit({ ...shown, width: isExpanded ? (widthBefore ?? shape.defaultWidth) : largest }));
  };
  const { x, y } = shown.position;
  return { ref, style: { left: x, top: y, width: shown.width }, handle, isExpanded, toggleExpanded };
}
