import { useEffect, useEffectEvent, type RefObject } from 'react';
import { isAnythingOpenAbove } from '#src/shell/ui/overlays/open-above.ts';

const TEXT_FIELD = 'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [data-takes-keys]';

/** Escape closes one pane at a time before it closes the settings. */
export function usePopOnEscape(screen: RefObject<HTMLElement | null>, canPop: boolean, pop: () => void): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
    if (event.target instanceof Element && event.target.closest(TEXT_FIELD)) return;
    if (isAnythingOpenAbove(screen.current?.closest('[role="dialog"]'))) return;
    event.preventDefault();
    pop();
  });
  useEffect(() => {
    if (!canPop) return undefined;
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    // In the capture phase, so that it runs before the listener of the surrounding overlay.
    window.addEventListener('keydown', listener, true);
    return () => window.removeEventListener('keydown', listener, true);
  }, [canPop]);
}
