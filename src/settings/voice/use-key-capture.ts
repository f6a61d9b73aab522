import { useEffect, useEffectEvent } from 'react';
import { bindingFromKeyEvent, isModifierCode } from '#src/calls/controls/push-to-talk.ts';
import type { PushToTalkBinding } from '#src/core/desktop/types.ts';

/** While on, passes the next key or shortcut to `onEnd`; undefined if the user pressed Escape. */
export function useKeyCapture(isOn: boolean, onEnd: (binding?: PushToTalkBinding) => void): void {
  const end = useEffectEvent(onEnd);
  useEffect(() => {
    if (!isOn) return undefined;
    /** If a modifier is released before another key is pressed, the modifier itself is the chosen key. */
    let modifier: PushToTalkBinding | undefined;
    const onKeyDown = (event: KeyboardEvent) => {
      // The page must not react to the key.
      event.preventDefault();
      event.stopPropagation();
      if (event.repeat) return;
      if (event.code === 'Escape') return end();
      const binding = bindingFromKeyEvent(event);
      if (!binding) return;
      if (isModifierCode(event.code)) modifier = binding;
      else end(binding);
    };
    const onKeyUp = (event: KeyboardEvent) => {
      if (modifier?.code === event.code) end(modifier);
    };
    window.addEventListener('keydown', onKeyDown, true);
    window.addEventListener('keyup', onKeyUp, true);
    return () => {
      window.removeEventListener('keydown', onKeyDown, true);
      window.removeEventListener('keyup', onKeyUp, true);
    };
  }, [isOn]);
}
