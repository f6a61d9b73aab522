// Controls inside a message are tab stops only while the focus is in that message. Otherwise tabbing from the text box
// to the channels would pass every name and every reaction.
import { useEffect } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { rowsOf } from './row-focus.ts';

const CONTROLS = 'a, button, input, select, textarea, summary, iframe, [tabindex]';
/** The original `tabindex` attributes of the controls that are currently skipped. */
const passedBy = new WeakMap<Element, string | null>();

/** Mounted while a user is signed in. */
export function TabKeyPastMessages(): null {
  useEffect(() => watchTabKey(), []);
  return null;
}

/** Updates the tab stops just before the Tab key moves the focus, so that rendering rows costs nothing extra. */
export function watchTabKey(): Release {
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === 'Tab') clearTheWay(document.activeElement);
  };
  document.addEventListener('keydown', onKeyDown, true);
  return () => document.removeEventListener('keydown', onKeyDown, true);
}

function clearTheWay(focused: Element | null): void {
  // Popups opened from a message are elsewhere in the document, and return the focus to the message.
  if (focused?.closest('[role="dialog"]')) return;
  for (const row of rowsOf(document.body)) {
    const isHere = row.contains(focused);
    for (const control of row.querySelectorAll<HTMLElement>(CONTROLS)) {
      if (isHere) comeBack(control);
      else if (control.tabIndex >= 0) {
        passedBy.set(control, control.getAttribute('tabindex'));
        control.tabIndex = -1;
      }
    }
  }
}

function comeBack(control: HTMLElement): void {
  const index = passedBy.get(control);
  if (index === null) control.removeAttribute('tabindex');
  else if (index !== undefined) control.setAttribute('tabindex', index);
  passedBy.delete(control);
}
