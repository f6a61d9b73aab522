const TAKES_ESCAPE = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]';

/**
 * Whether something above this frame is open that Escape must close first. Overlays of the page beneath are inert and
 * don't count.
 */
export const isAnythingOpenAbove = (frame: Element | null | undefined): boolean =>
  [...document.querySelectorAll(TAKES_ESCAPE)].some(
    (element) => !frame?.contains(element) && !element.closest('[inert]'),
  );
