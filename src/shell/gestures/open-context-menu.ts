/** Returns whether the event was handled, which means that a menu opens. */
export function openContextMenuAt(target: EventTarget | null, clientX: number, clientY: number): boolean {
  const event = new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY, button: 2 });
  return target !== null && !target.dispatchEvent(event);
}
