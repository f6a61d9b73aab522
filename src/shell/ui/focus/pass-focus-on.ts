/**
 * The `ref` of a row that goes when a button inside is pressed, such as "Unban". What stands beside it has the focus
 * then, as a whole: the keyboard goes on from there, and a second press on the key does nothing to somebody else.
 */
export function passFocusOn(row: HTMLElement | null) {
  return () => {
    if (!row?.contains(document.activeElement)) return;
    const beside = [row.nextElementSibling, row.previousElementSibling] as readonly (HTMLElement | null)[];
    const next = beside.find((other) => other && !other.matches('button'));
    if (next) next.tabIndex = -1;
    const heir = next ?? row.closest<HTMLElement>('[tabindex="0"]');
    heir?.focus({ preventScroll: true });
  };
}
