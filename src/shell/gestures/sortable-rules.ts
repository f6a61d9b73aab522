// Where the items of a short list stand while one of them is dragged.

export interface SortableBox {
  readonly start: number;
  readonly size: number;
}

/** The item whose place the dragged one would take: the one whose middle is nearest, of two the earlier. */
export function sortableTarget(boxes: readonly SortableBox[], from: number, deltaPx: number): number {
  const dragged = boxes[from];
  if (!dragged) return from;
  const centre = middleOf(dragged) + deltaPx;
  const distances = boxes.map((box) => Math.abs(middleOf(box) - centre));
  return distances.indexOf(Math.min(...distances));
}

/** How far the others make room: by the dragged item and the gap beside it. */
export function sortableShift(boxes: readonly SortableBox[], from: number): number {
  const dragged = boxes[from];
  const neighbour = boxes[from + 1] ?? boxes[from - 1];
  if (!dragged || !neighbour) return dragged?.size ?? 0;
  const [first, second] = dragged.start < neighbour.start ? [dragged, neighbour] : [neighbour, dragged];
  return dragged.size + Math.max(0, second.start - first.start - first.size);
}

/** By how much an item stands beside its place while another one is on its way from one place to the next. */
export function sortableOffset(index: number, from: number, to: number, shiftPx: number): number {
  if (from < index && index <= to) return -shiftPx;
  return to <= index && index < from ? shiftPx : 0;
}

/** A place outside the list changes nothing. */
export function moveArrayItem<Item>(list: readonly Item[], from: number, to: number): Item[] {
  if (to < 0 || to >= list.length) return [...list];
  const rest = list.toSpliced(from, 1);
  return rest.toSpliced(to, 0, ...list.slice(from, from + 1));
}

const middleOf = ({ start, size }: SortableBox): number => start + size / 2;
