import { useEffect, useEffectEvent, useRef, type RefObject } from 'react';
import { useAndroidBack } from '../../gestures/back-stack.ts';
import { returnFocusToPage } from '../focus/focus-return.ts';
import { isAnythingOpenAbove } from './open-above.ts';

/** For overlays with their own URL: takes the focus, and closes on Escape or Back if nothing is open above. */
export function useOverlayFrame<Frame extends HTMLElement>(onClose: () => void): RefObject<Frame | null> {
  const frame = useRef<Frame>(null);
  const close = useEffectEvent(onClose);

  useEffect(() => {
    const before = document.activeElement;
    frame.current?.focus({ preventScroll: true });
    return () => returnFocusToPage(before);
  }, []);

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
      if (!isAnythingOpenAbove(frame.current)) close();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);

  useAndroidBack(
    () => {
      onClose();
      return true;
    },
    true,
    'addressed overlay',
  );
  return frame;
}
