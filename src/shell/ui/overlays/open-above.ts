const TAKES_ESCAPE = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]';

/** Whether something is open that Escape closes before this frame. What the page beneath has open lies below too. */
export const isAnythingOpenAbove = (frame: Element | null | undefined): boolean =>
  [...document.querySelectorAll(TAKES_ESCAPE)].some(
    (element) => !frame?.contains(element) && !element.closest('[inert]'),
  );
