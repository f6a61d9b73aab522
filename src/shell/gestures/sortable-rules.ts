// Computes the positions in a short list while an item is dragged.

export interface SortableBox {
  readonly start: number;
  readonly size: number;
}

/** The index that the dragged item would take: that of the item with the nearest centre, or the earlier of two. */
export function sortableTarget(boxes: readonly SortableBox[], from: number, deltaPx: number): number {
  const dragged = boxes[from];
  if (!dragged) return from;
  const centre = middleOf(dragged) + deltaPx;
  const distances = boxes.map((box) => Math.abs(middleOf(box) - centre));
  return distances.indexOf(Math.min(...distances));
}

/** How far the other items move aside: by the size of the dragged item and the gap. */
export function sortableShift(boxes: readonly SortableBox[], from: number): number {
  const dragged = boxes[from];
  const neighbour = boxes[from + 1] ?? boxes[from - 1];
  if (!dragged || !neighbour) return dragged?.size ?? 0;
  const [first, second] = dragged.start < neighbour.start ? [dragged, neighbour] : [neighbour, dragged];
  return dragged.size + Math.max(0, second.start - first.start - first.size);
}

/** The displacement of an item while another one is dragged from one index to another. */
export function sortableOffset(index: number, from: number, to: number, shiftPx: number): number {
  if (from < index && index <= to) return -shiftPx;
  return to <= index && index < from ? shiftPx : 0;
}

/** An index outside the list leaves the order unchanged. */
export function moveArrayItem<Item>(list: readonly Item[], from: number, to: number): Item[] {
  if (to < 0 || to >= list.length) return [...list];
  const rest = list.toSpliced(from, 1);
  return rest.toSpliced(to, 0, ...list.slice(from, from + 1));
}

const middleOf = ({ start, size }: SortableBox): number => start + size / 2;
