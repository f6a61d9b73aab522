// Determines where a channel can be dropped by measuring the rendered list. Its groups have `data-category`, its rows
// `data-channel`, and placeholders of empty categories `data-empty-category`.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { ChannelDropTarget } from './channel-layout.ts';

export interface MeasuredDropTarget extends ChannelDropTarget {
  /** Viewport coordinate. */
  readonly y: number;
  /** The row at whose edge it is. */
  readonly row?: ChannelId;
  readonly edge?: 'top' | 'bottom';
}

const ROW = '[data-category] [data-channel]';
const SLOTS = `${ROW}, [data-category] [data-empty-category], [data-new-category]`;

/** The row to which an event belongs; `null` for events of other controls in it. */
export const rowOf = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Element && !target.closest('input, button:not([data-drag-handle])')
    ? target.closest<HTMLElement>(ROW)
    : null;

export const channelOfRow = (row: HTMLElement): ChannelId => row.dataset['channel'] as ChannelId;

export const findRow = (list: HTMLElement | null, idHex: ChannelId | undefined): HTMLElement | null | undefined =>
  list?.querySelector<HTMLElement>(`[data-category] [data-channel="${idHex}"]`);

/** Sorted from top to bottom. `order`: all channels, including those that aren't rendered. */
export function measureDropTargets(list: HTMLElement, order: readonly ChannelId[]): MeasuredDropTarget[] {
  let next = 0;
  return [...list.querySelectorAll<HTMLElement>(SLOTS)].flatMap((slot): MeasuredDropTarget[] => {
    const { bottom, height, top } = slot.getBoundingClientRect();
    const category = slot.closest<HTMLElement>('[data-category]')?.dataset['category'] || undefined;
    const middle = top + height / 2;
    if (slot.dataset['newCategory'] !== undefined) return [{ index: order.length, y: middle, newCategory: true }];
    if (slot.dataset['emptyCategory'] !== undefined) return [{ index: next, category, y: middle }];
    const row = channelOfRow(slot);
    const index = order.indexOf(row);
    if (index < 0) return [];
    next = index + 1;
    return [
      { index, category, y: top, row, edge: 'top' },
      { index: next, category, y: bottom, row, edge: 'bottom' },
    ];
  });
}

/** On a tie, the first one. */
export const nearestDropTarget = (targets: readonly MeasuredDropTarget[], y: number): MeasuredDropTarget | undefined =>
  targets.reduce<MeasuredDropTarget | undefined>(
    (best, target) => (best && Math.abs(best.y - y) <= Math.abs(target.y - y) ? best : target),
    undefined,
  );

/** One position up (−1) or down (1). At the end of a category, continues in the next one. */
export function neighbourDropTarget(
  targets: readonly MeasuredDropTarget[],
  idHex: ChannelId,
  direction: -1 | 1,
): MeasuredDropTarget | undefined {
  const ownIndex = targets.findIndex(({ row }) => row === idHex);
  if (ownIndex < 0) return undefined;
  const { category } = targets[ownIndex]!;
  const beyond = direction < 0 ? 'top' : 'bottom';
  const isMove = (target: MeasuredDropTarget) =>
    !target.newCategory && target.row !== idHex && (target.category !== category || target.edge === beyond);
  return direction < 0 ? targets.slice(0, ownIndex).findLast(isMove) : targets.slice(ownIndex).find(isMove);
}
