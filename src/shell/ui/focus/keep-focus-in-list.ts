import type { Release } from '#src/core/contracts/release.ts';
import { leaveFocusTo } from './focus-return.ts';

/**
 * The `ref` of a list whose rows go while somebody works with one of them, often from a dialog. One that only stands
 * elsewhere now keeps the focus: its controls say by their names whose they are. Otherwise what stood beside it has it, as
 * a whole: a second press on the key does nothing to somebody else. Rows cost nothing for it.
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
  // Some browsers also say so of what is being removed.
  const noteLeaving = () => {
    leaving = setTimeout(() => (hasFocus = false));
  };
  const observer = new MutationObserver((changes) => {
    if (!held || held.isConnected) return;
    const gone = held;
    const { nextSibling, previousSibling } =
      changes.find(({ removedNodes }) => [...removedNodes].some((row) => row.contains(gone))) ?? {};
    // Pictures and places of rows that are not drawn take no focus.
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

/** The same control elsewhere. One that stood there before is that of somebody else with the same name. */
const drawnAnew = (list: HTMLElement, gone: Element, changes: readonly MutationRecord[]): HTMLElement | undefined =>
  [...list.querySelectorAll<HTMLElement>(gone.localName)].find(
    (each) =>
      nameOf(each) === nameOf(gone) &&
      changes.some(({ addedNodes }) => [...addedNodes].some((added) => added.contains(each))),
  );

const nameOf = (element: Element): string | null => element.getAttribute('aria-label') ?? element.textContent;
