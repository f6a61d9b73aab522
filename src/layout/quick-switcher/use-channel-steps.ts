import { useEffect, useEffectEvent, type RefObject } from 'react';

/**
 * Alt with an arrow key opens the next or previous of these channels. If none of them is open, it opens the first or
 * the last one. `early` is a key press from before the first render.
 */
export function useChannelSteps(
  ids: readonly string[],
  current: string | undefined,
  open: (id: string) => void,
  early?: RefObject<KeyboardEvent | undefined>,
): void {
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, ctrlKey, defaultPrevented, key, metaKey, target } = event;
    const isArrow = key === 'ArrowUp' || key === 'ArrowDown';
    if (!isArrow || !altKey || ctrlKey || metaKey || defaultPrevented) return;
    // In the text fields of dialogs, these keys move the cursor on macOS, and the page behind must stay as it is.
    if (target instanceof Element && target.closest('[role="dialog"], [role="alertdialog"]')) return;
    const direction = key === 'ArrowDown' ? 1 : -1;
    const at = ids.findIndex((id) => id === current);
    const from = at < 0 && direction < 0 ? 0 : at;
    const next = ids[(from + direction + ids.length) % ids.length];
    if (next === undefined) return;
    open(next);
    event.preventDefault();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => onKey(event);
    if (early?.current) onKey(early.current);
    window.addEventListener('keydown', listen);
    return () => window.removeEventListener('keydown', listen);
  }, [early]);
}
