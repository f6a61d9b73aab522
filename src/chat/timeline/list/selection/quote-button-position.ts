// The position of the button that quotes the selection, in viewport pixels.

export interface SelectionRect {
  readonly top: number;
  readonly bottom: number;
  readonly left: number;
  readonly right: number;
}

const EDGE_PX = 8;
const HALF_WIDTH_PX = 56;
const HEIGHT_PX = 48;

/**
 * `x` is the button's centre, `y` its top edge. On touch screens it leaves space below the selection for its handles,
 * and above it for the system's menu.
 */
export function quoteButtonPosition(
  { top, bottom, left, right }: SelectionRect,
  touch: boolean,
  view: { readonly width: number; readonly height: number },
): { readonly x: number; readonly y: number } {
  const nearest = HALF_WIDTH_PX + EDGE_PX;
  const x = Math.min(view.width - nearest, Math.max(nearest, (left + right) / 2));
  if (touch) return { x, y: bottom + 32 + HEIGHT_PX < view.height ? bottom + 32 : Math.max(EDGE_PX, top - 104) };
  return { x, y: top - 44 >= EDGE_PX ? top - 44 : bottom + EDGE_PX };
}
