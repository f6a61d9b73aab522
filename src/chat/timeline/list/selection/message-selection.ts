import { createContext } from 'react';

export interface MessageSelection {
  /** Several messages are being selected: each shows a checkbox instead of its actions. */
  readonly active: boolean;
  readonly selected: ReadonlySet<string>;
  /** The accessible name of the checkboxes. */
  readonly label: string;
}

export const MessageSelectionContext = createContext<MessageSelection>({
  active: false,
  selected: new Set(),
  label: '',
});

/** The selection after dragging from one row to another. Rows outside that range keep their previous state. */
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
