import { useEffect, useRef, type RefObject } from 'react';

/** The panel is animated while it opens, and would jump if the focus moved into it during that time. */
const FOCUS_AFTER_MS = 100;

/** Returns a ref for the element around a picker. Focuses the picker's search field when `isWanted` becomes true. */
export function useSearchFocus(isWanted: boolean): RefObject<HTMLDivElement | null> {
  const picker = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isWanted) return undefined;
    const focus = () => picker.current?.querySelector('input')?.focus({ preventScroll: true });
    const timer = setTimeout(focus, FOCUS_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isWanted]);
  return picker;
}
