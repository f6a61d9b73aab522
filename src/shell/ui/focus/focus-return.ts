// Menus and dialogs give the focus back to where it was, also when no trigger of their own has opened them.
import { useState, type FocusEvent } from 'react';

type CloseHandler = ((event: Event) => void) | undefined;

/** The `onCloseAutoFocus` of an overlay, for the component that mounts when it opens. */
export function useFocusReturn(onCloseAutoFocus?: CloseHandler): (event: Event) => void {
  const [before] = useState(() => lender ?? lastingPlace(document.activeElement));
  return (event) => {
    onCloseAutoFocus?.(event);
    if (!event.defaultPrevented) returnFocus(before);
  };
}

/** Of places that are gone. */
const heirs = new WeakMap<Element, HTMLElement>();

/** For an element that is about to go: another one takes the focus of all in it, now or when it would come back. */
export function leaveFocusTo(gone: Element, heir: HTMLElement): void {
  heirs.set(gone, heir);
  if (gone.contains(document.activeElement) && !raisesKeyboard(heir)) heir.focus({ preventScroll: true });
}

/** A card that has led on to a dialog may be gone by now. Then the page beneath it has the focus where it had it last. */
export function returnFocus(place: Element | null): void {
  const before = place && (standingPlace(place) ?? standingPlace(pagePlace));
  // Whatever was chosen may have taken the focus.
  const isFree = document.activeElement?.contains(before);
  if (isFree && before instanceof HTMLElement && !raisesKeyboard(before)) before.focus({ preventScroll: true });
}

function standingPlace(place: Element | null): Element | null {
  let standing = place;
  // With a whole page go heirs that name each other.
  const asked = new Set<Element>();
  while (standing && !standing.isConnected) {
    const heir: Element | undefined = asked.has(standing) ? undefined : heirs.get(standing);
    asked.add(standing);
    standing = heir ?? standing.parentElement;
  }
  return standing;
}

/** Where a menu without a trigger has the focus from. A dialog that it opens may come before it has given it back. */
let lender: Element | null = null;

export const noteLender = (element: Element | null): void => void (lender = element);

/** A menu is gone by the time that the dialog closes which one of its rows has opened. */
export function lastingPlace(element: Element | null): Element | null {
  const trigger = element?.closest('[role="menu"]')?.getAttribute('aria-labelledby');
  return trigger ? lastingPlace(document.getElementById(trigger)) : element;
}

/** What had the focus last in the page itself. */
let pagePlace: Element | null = null;

/** The `onFocus` of the page. It hears of menus and cards too, which lie outside its element. */
export function notePageFocus({ currentTarget, target }: FocusEvent): void {
  if (currentTarget.contains(target)) pagePlace = target;
}

/**
 * The `ref` of a page's heading, which has a `tabIndex` of -1: the page has taken the place of another one, and what had
 * the focus there is gone or can't be used any more. In a dialog, which keeps the focus, the same goes for its views.
 */
export function takeLostFocus(heading: HTMLElement | null): void {
  const { activeElement, body } = document;
  // Browsers take the focus from a disabled or inert element only with the next frame.
  const place = activeElement === body ? pagePlace : activeElement;
  const isLost = (place && !canHaveFocus(place)) || (activeElement === body && heading?.closest('[role="dialog"]'));
  if (isLost) heading?.focus({ preventScroll: true });
}

const canHaveFocus = (place: Element): boolean =>
  place.isConnected && !place.matches(':disabled') && !place.closest('[inert]');

/** Where the keyboard can go on in a page, the best first. */
const PAGE_ENTRANCES = ['.composer-box textarea', ':is(h1, h2)[tabindex]', 'section[tabindex="0"]'];

/**
 * For a control that is about to go, such as the one that ends a call. From a window over the page, the focus goes back to
 * where it was in the page.
 */
export function leaveFocusToPage(gone: Element | null): void {
  const isOverPage = pagePlace && pagePlace !== gone && canHaveFocus(pagePlace);
  const entrances = PAGE_ENTRANCES.map((selector) => document.querySelector(selector));
  const heir = isOverPage ? pagePlace : entrances.find((entrance) => entrance && canHaveFocus(entrance));
  if (gone && heir instanceof HTMLElement) leaveFocusTo(gone, heir);
}

/** After an overlay. What has opened it may have been a menu or a card, which couldn't give the focus to the page beneath. */
export const returnFocusToPage = (before: Element | null): void =>
  returnFocus(before === document.body ? pagePlace : before);

/** On a touch screen the keyboard would cover half of what the person has come back to. */
const raisesKeyboard = (element: Element): boolean =>
  element.matches('input, textarea, [contenteditable]') && !matchMedia('(pointer: fine)').matches;
