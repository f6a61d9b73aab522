import type { KeyboardEvent } from 'react';
import { JUMP_BUTTON } from './jump-attribute.ts';

/** Moves the focus from the search field to the first result. */
export function goToResults(event: KeyboardEvent): void {
  if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'ArrowDown')) return;
  const first = document.querySelector<HTMLElement>(`[${JUMP_BUTTON}]`);
  if (!first) return;
  event.preventDefault();
  first.focus();
}
