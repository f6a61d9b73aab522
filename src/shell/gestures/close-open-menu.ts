/** For what starts while a menu is open, and would otherwise be covered by it. */
export function closeOpenMenu(): void {
  const menu = document.querySelector('[role="menu"][data-state="open"]');
  menu?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
}
