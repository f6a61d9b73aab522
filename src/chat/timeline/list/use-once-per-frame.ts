import { useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

/**
 * Passes on the first change immediately and later changes within the same frame together in the next one. While held
 * back, the old value stays.
 */
export function useOncePerFrame<Value extends object>(latest: Value, isHeldBack = false): Value {
  const [shown, setShown] = useState(latest);
  const [isFree, setIsFree] = useState(true);
  if (isFree && !isHeldBack && shown !== latest) {
    setShown(latest);
    setIsFree(false);
  }
  useLayoutEffect(() => {
    // `flushSync` renders within this frame; otherwise React would render one frame later.
    const frame = requestAnimationFrame(() => flushSync(() => setIsFree(true)));
    return () => cancelAnimationFrame(frame);
  }, [shown]);
  return shown;
}
