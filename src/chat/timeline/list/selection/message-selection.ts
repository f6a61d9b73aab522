import { createContext } from 'react';

export interface MessageSelection {
  /** Several messages are being chosen: each shows a checkbox instead of its actions. */
  readonly active: boolean;
  readonly selected: ReadonlySet<string>;
  /** What the checkboxes are called. */
  readonly label: string;
}

export const MessageSelectionContext = createContext<MessageSelection>({
  active: false,
  selected: new Set(),
  label: '',
});

/** The selection after a drag from one row to another. Rows outside it are as they were before. */
export function dragSelection(
  initial: ReadonlySet<string>,
  rowIds: readonly string[],
  anchor: number,
  current: number,
): ReadonlySet<string> {
  const next = new Set(initial);
  const adds = !initial.has(rowIds[anchor] ?? '');
  for (const id of rowIds.slice(Math.min(anchor, current), Math.max(anchor, current) + 1)) {
    if (adds) next.add(id);
    else next.delete(id);
  }
  return next;
}
