import { useEffect, useRef, type RefObject } from 'react';

/** The panel grows in meanwhile, and focus would make it jump. */
const FOCUS_AFTER_MS = 100;

/** For the element that holds a picker. While it is wanted, the picker's search is ready for typing. */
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
