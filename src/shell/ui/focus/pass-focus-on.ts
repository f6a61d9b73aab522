/**
 * A ref for rows that disappear when a button inside is pressed, such as "Unban". The adjacent row as a whole then gets
 * the focus, so that keyboard users continue from there and pressing the key again doesn't affect another person.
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
