import { useEffect, useEffectEvent, useRef, type RefObject } from 'react';
import { returnFocus } from './focus-return.ts';

/**
 * For a button that is temporarily replaced by a form or disabled during its own action. It gets the focus back when it
 * returns.
 */
export function useFocusWhenBack(isAway: boolean): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  const giveFocus = useEffectEvent(() => returnFocus(button.current));
  useEffect(() => (isAway ? () => giveFocus() : undefined), [isAway]);
  return button;
}
