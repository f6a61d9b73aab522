import { useEffect, useRef, type RefObject } from 'react';
import type { SettingsPaneId } from '#src/shell/ui/settings/settings-targets.ts';

/**
 * When the list and a pane replace each other, the pressed button disappears. This moves the focus into the pane, or on
 * the way back to the entry that opened it.
 */
export function useKeptFocus(screen: RefObject<HTMLElement | null>, pane: SettingsPaneId | undefined): void {
  const last = useRef(pane);
  useEffect(() => {
    const before = last.current;
    last.current = pane;
    const { activeElement } = document;
    const isLost = activeElement === document.body || activeElement?.checkVisibility() === false;
    if (before === pane || !isLost) return;
    const next = pane ? '[data-settings-column]' : `[data-pane="${before}"]`;
    screen.current?.querySelector<HTMLElement>(next)?.focus({ preventScroll: true });
  }, [pane, screen]);
}
