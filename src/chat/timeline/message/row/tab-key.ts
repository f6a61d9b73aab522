// What is in a message is a stop of the Tab key only for whoever is there. Otherwise the way from the text box to the
// channels would lead over every name and every reaction.
import { useEffect } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { rowsOf } from './row-focus.ts';

const CONTROLS = 'a, button, input, select, textarea, summary, iframe, [tabindex]';
/** By control that the key passes by: the attribute that it had. */
const passedBy = new WeakMap<Element, string | null>();

/** While somebody is signed in. */
export function TabKeyPastMessages(): null {
  useEffect(() => watchTabKey(), []);
  return null;
}

/** Clears the way just before the key moves the focus, so that rows cost nothing for it. */
export function watchTabKey(): Release {
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === 'Tab') clearTheWay(document.activeElement);
  };
  document.addEventListener('keydown', onKeyDown, true);
  return () => document.removeEventListener('keydown', onKeyDown, true);
}

function clearTheWay(focused: Element | null): void {
  // What has opened at a message lies elsewhere on the page, and leads back to it.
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
