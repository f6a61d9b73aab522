// A list of messages is a single tab stop: the newest message, or the one that last had the focus. From there the arrow
// keys move to other messages, and the Tab key into this one (`tab-key.ts`).
import type { KeyboardEvent } from 'react';
import { leaveFocusTo } from '#src/shell/ui/focus/focus-return.ts';
import { EVENT_ID } from '../../dom-attributes.ts';

interface TabStop {
  readonly row: HTMLElement;
  readonly wasFocused: boolean;
}

const tabStops = new WeakMap<Element, TabStop>();

/**
 * A ref callback for rows. The state lives in the DOM instead of React, because most lists are never used by keyboard
 * and needn't render for it.
 */
export function joinTabOrder(row: HTMLElement): () => void {
  const list = listOf(row);
  const stop = tabStops.get(list);
  const isNewer = !!stop && !!(stop.row.compareDocumentPosition(row) & Node.DOCUMENT_POSITION_FOLLOWING);
  if (!stop || (!stop.wasFocused && isNewer)) moveTabStop(list, { row, wasFocused: false });
  return () => {
    const stop = tabStops.get(list);
    if (stop?.row !== row) return;
    tabStops.delete(list);
    const rows = rowsOf(list);
    const at = rows.indexOf(row);
    const next = (stop.wasFocused ? rows[at + 1] : rows.findLast((other) => other !== row)) ?? rows[at - 1];
    if (!next) return;
    moveTabStop(list, { ...stop, row: next });
    // Deleting the focused message moves the focus to the next one.
    leaveFocusTo(row, next);
  };
}

export const noteRowFocus = (row: HTMLElement): void => moveTabStop(listOf(row), { row, wasFocused: true });

/** The up and down arrows move the focus to the previous and next message. */
export function onRowKeyDown(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  const row = event.currentTarget;
  if (!step || event.target !== row || event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return;
  const rows = rowsOf(listOf(row));
  event.preventDefault();
  rows[rows.indexOf(row) + step]?.focus();
}

/** Moves the focus to the target of a jump, unless the user is writing. */
export function focusRow(row: HTMLElement | null | undefined): void {
  if (!document.querySelector<HTMLTextAreaElement>('textarea:focus')?.value) row?.focus({ preventScroll: true });
}

function moveTabStop(list: Element, stop: TabStop): void {
  const before = tabStops.get(list)?.row;
  if (before) before.tabIndex = -1;
  stop.row.tabIndex = 0;
  tabStops.set(list, stop);
}

const listOf = (row: HTMLElement): Element => row.closest('section') ?? document.body;

export const rowsOf = (list: Element): HTMLElement[] => [
  ...list.querySelectorAll<HTMLElement>(`[${EVENT_ID}][tabindex]`),
];
