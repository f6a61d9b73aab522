import { useEffect, useState, type RefObject } from 'react';
import { useIsMobile } from '#src/shell/gestures/use-media-query.ts';

/** In wider tiles, only the middle of a GIF would be visible. */
const MAX_COLUMN_PX = 240;

/** At least two columns on phones and three elsewhere; more if the panel is wide. */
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
