/** For what starts while a menu, a select or suggestions are open, and would otherwise be covered by them. */
export function closeOpenMenu(): void {
  const menu = document.querySelector(':is([role="menu"], [role="listbox"])[data-state="open"]');
  // Suggestions leave the focus to their text area, which handles the keys.
  const open = menu ?? document.querySelector('textarea[aria-autocomplete]');
  open?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
}
