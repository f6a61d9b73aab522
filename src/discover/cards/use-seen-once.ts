import { useEffect, useState } from 'react';
import { whenNear } from '#src/media/pictures/when-near.ts';

const AHEAD_PX = 300;

/** Whether the element has been close to the screen. */
export function useSeenOnce(element: Element | null): boolean {
  const [isSeen, setSeen] = useState(false);
  useEffect(() => {
    if (!element || isSeen) return undefined;
    return whenNear(element, AHEAD_PX, () => setSeen(true));
  }, [element, isSeen]);
  return isSeen;
}
