import { useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

/**
 * Passes a value on at once, and what it becomes within the same frame with the next one, however many changes come.
 * While it is held back the old one stays.
 */
export function useOncePerFrame<Value extends object>(latest: Value, isHeldBack = false): Value {
  const [shown, setShown] = useState(latest);
  const [isFree, setIsFree] = useState(true);
  if (isFree && !isHeldBack && shown !== latest) {
    setShown(latest);
    setIsFree(false);
  }
  useLayoutEffect(() => {
    // Drawn within the frame itself; React on its own would be a frame late.
    const frame = requestAnimationFrame(() => flushSync(() => setIsFree(true)));
    return () => cancelAnimationFrame(frame);
  }, [shown]);
  return shown;
}
