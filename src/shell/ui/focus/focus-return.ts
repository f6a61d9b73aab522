// Returns the focus when a menu or dialog closes, even if it was opened without a trigger.
import { useState, type FocusEvent } from 'react';

type CloseHandler = ((event: Event) => void) | undefined;

/** Returns the overlay's `onCloseAutoFocus`. Call this in a component that mounts when the overlay opens. */
export function useFocusReturn(onCloseAutoFocus?: CloseHandler): (event: Event) => void {
  const [before] = useState(() => lender ?? lastingPlace(document.activeElement));
  return (event) => {
    onCloseAutoFocus?.(event);
    if (!event.defaultPrevented) returnFocus(before);
  };
}

/** For removed elements: the element that gets their focus. */
const heirs = new WeakMap<Element, HTMLElement>();

/**
 * Call this before an element is removed: `heir` gets the focus of everything inside it, now or when the focus would
 * return there.
 */
export function leaveFocusTo(gone: Element, heir: HTMLElement): void {
  heirs.set(gone, heir);
  if (gone.contains(document.activeElement) && !raisesKeyboard(heir)) heir.focus({ preventScroll: true });
}

/** If the element is gone, such as a card that opened a dialog, the focus returns to where it last was in the page. */
export function returnFocus(place: Element | null): void {
  const before = place && (standingPlace(place) ?? standingPlace(pagePlace));
  // The chosen action may have moved the focus itself.
  const isFree = document.activeElement?.contains(before);
  if (isFree && before instanceof HTMLElement && !raisesKeyboard(before)) before.focus({ preventScroll: true });
}

function standingPlace(place: Element | null): Element | null {
  let standing = place;
  // Elements that are removed together can name each other as heirs.
  const asked = new Set<Element>();
  while (standing && !standing.isConnected) {
    const heir: Element | undefined = asked.has(standing) ? undefined : heirs.get(standing);
    asked.add(standing);
    standing = heir ?? standing.parentElement;
  }
  return standing;
}

/**
 * The element that had the focus before a menu without a trigger opened. A dialog opened from that menu may mount
 * before the focus has returned.
 */
let lender: Element | null = null;

export const noteLender = (element: Element | null): void => void (lender = element);

/** When a dialog that was opened from a menu closes, the menu is gone. So this returns the menu's trigger. */
export function lastingPlace(element: Element | null): Element | null {
  const trigger = element?.closest('[role="menu"]')?.getAttribute('aria-labelledby');
  return trigger ? lastingPlace(document.getElementById(trigger)) : element;
}

/** The last focused element in the page itself. */
let pagePlace: Element | null = null;

/**
 * The page's `onFocus`. React also reports focus events of menus and cards here, which are outside the page's element.
 */
export function notePageFocus({ currentTarget, target }: FocusEvent): void {
  if (currentTarget.contains(target)) pagePlace = target;
}

/**
 * The `ref` of a page's heading, which needs a `tabIndex` of -1. The heading gets the focus if the page has replaced
 * another one, and the element that had the focus there is gone or disabled. The same applies to the views of a dialog,
 * which traps the focus.
 */
export function takeLostFocus(heading: HTMLElement | null): void {
  const { activeElement, body } = document;
  // Browsers only remove the focus from a disabled or inert element in the next frame.
  const place = activeElement === body ? pagePlace : activeElement;
  const isLost = (place && !canHaveFocus(place)) || (activeElement === body && heading?.closest('[role="dialog"]'));
  if (isLost) heading?.focus({ preventScroll: true });
}

const canHaveFocus = (place: Element): boolean =>
  place.isConnected && !place.matches(':disabled') && !place.closest('[inert]');

/** Elements of a page that can receive the focus, best first. */
const PAGE_ENTRANCES = ['.composer-box textarea', ':is(h1, h2)[tabindex]', 'section[tabindex="0"]'];

/**
 * Call this before a control with the focus is removed, such as the button that ends a call. From a window over the
 * page, the focus returns to where it was in the page.
 */
export function leaveFocusToPage(gone: Element | null): void {
  const isOverPage = pagePlace && pagePlace !== gone && canHaveFocus(pagePlace);
  const entrances = PAGE_ENTRANCES.map((selector) => document.querySelector(selector));
  const heir = isOverPage ? pagePlace : entrances.find((entrance) => entrance && canHaveFocus(entrance));
  if (gone && heir instanceof HTMLElement) leaveFocusTo(gone, heir);
}

/** For overlays that were opened from a menu or a card, which couldn't return the focus to the page themselves. */
export const returnFocusToPage = (before: Element | null): void =>
  returnFocus(before === document.body ? pagePlace : before);

/** On touch screens, the on-screen keyboard would cover half of the page. */
const raisesKeyboard = (element: Element): boolean =>
  element.matches('input, textarea, [contenteditable]') && !matchMedia('(pointer: fine)').matches;
