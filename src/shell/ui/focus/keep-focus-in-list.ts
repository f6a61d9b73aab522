import type { Release } from '#src/core/contracts/release.ts';
import { leaveFocusTo } from './focus-return.ts';

/**
 * A ref for lists whose rows can disappear while the user works with them, often from a dialog. If the row has only
 * moved, the focus follows it; its controls are identified by their accessible names. Otherwise the adjacent row as a
 * whole gets the focus, so that pressing the key again doesn't affect another person. Rows need no code of their own.
 */
export function keepFocusInList(list: HTMLElement | null): Release | undefined {
  if (!list) return undefined;
  let held: Element | undefined;
  let hasFocus = false;
  let leaving: ReturnType<typeof setTimeout>;
  const noteFocus = ({ target }: FocusEvent) => {
    clearTimeout(leaving);
    held = target as Element;
    hasFocus = true;
  };
  // Deferred, because some browsers also fire this event for elements that are being removed.
  const noteLeaving = () => {
    leaving = setTimeout(() => (hasFocus = false));
  };
  const observer = new MutationObserver((changes) => {
    if (!held || held.isConnected) return;
    const gone = held;
    const { nextSibling, previousSibling } =
      changes.find(({ removedNodes }) => [...removedNodes].some((row) => row.contains(gone))) ?? {};
    // Skips decorative elements and placeholders, which can't take the focus.
    const beside = [nextSibling, previousSibling].find(
      (row) => row instanceof HTMLElement && row.isConnected && !row.matches('[aria-hidden="true"]'),
    );
    const heir =
      drawnAnew(list, gone, changes) ??
      (beside as HTMLElement | undefined) ??
      list.closest<HTMLElement>('[tabindex="0"]');
    if (!heir) return;
    if (heir.tabIndex < 0) heir.tabIndex = -1;
    leaveFocusTo(gone, heir);
    held = heir;
    if (hasFocus && document.activeElement === document.body) heir.focus({ preventScroll: true });
  });
  list.addEventListener('focusin', noteFocus);
  list.addEventListener('focusout', noteLeaving);
  observer.observe(list, { childList: true, subtree: true });
  return () => {
    list.removeEventListener('focusin', noteFocus);
    list.removeEventListener('focusout', noteLeaving);
    observer.disconnect();
  };
}

/**
 * The same control in another position. It must have been added just now; otherwise it belongs to another person with
 * the same name.
 */
const drawnAnew = (list: HTMLElement, gone: Element, changes: readonly MutationRecord[]): HTMLElement | undefined =>
  [...list.querySelectorAll<HTMLElement>(gone.localName)].find(
    (each) =>
      nameOf(each) === nameOf(gone) &&
      changes.some(({ addedNodes }) => [...addedNodes].some((added) => added.contains(each))),
  );

const nameOf = (element: Element): string | null => element.getAttribute('aria-label') ?? element.textContent;
