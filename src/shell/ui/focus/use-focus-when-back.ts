import { useEffect, useEffectEvent, useRef, type RefObject } from 'react';
import { returnFocus } from './focus-return.ts';

/** For a button that a form replaces, or that waits for its own action: once it is back, it has the focus again. */
export function useFocusWhenBack(isAway: boolean): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  const giveFocus = useEffectEvent(() => returnFocus(button.current));
  useEffect(() => (isAway ? () => giveFocus() : undefined), [isAway]);
  return button;
}
