import { useEffect, useState, type RefObject } from 'react';
import { useIsMobile } from '#src/shell/gestures/use-media-query.ts';

/** Broader tiles would show only the middle of a GIF. */
const MAX_COLUMN_PX = 240;

/** Two on a phone, otherwise three, and more where the panel is broad. */
export function useColumnCount(panel: RefObject<HTMLElement | null>): number {
  const least = useIsMobile() ? 2 : 3;
  const [fitting, setFitting] = useState(0);
  useEffect(() => {
    if (!panel.current) return undefined;
    const observer = new ResizeObserver(([entry]) => {
      if (entry) setFitting(Math.floor(entry.contentRect.width / MAX_COLUMN_PX));
    });
    observer.observe(panel.current);
    return () => observer.disconnect();
  }, [panel]);
  return Math.max(least, fitting);
}
