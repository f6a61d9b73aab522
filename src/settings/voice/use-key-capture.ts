import { useEffect, useEffectEvent } from 'react';
import { bindingFromKeyEvent, isModifierCode } from '#src/calls/controls/push-to-talk.ts';
import type { PushToTalkBinding } from '#src/core/desktop/types.ts';

/** While it is on, the next key or shortcut is given to `onEnd`; nothing when the person pressed Escape. */
export function useKeyCapture(isOn: boolean, onEnd: (binding?: PushToTalkBinding) => void): void {
  const end = useEffectEvent(onEnd);
  useEffect(() => {
    if (!isOn) return undefined;
    /** A modifier is the key itself when nothing else is pressed before it is let go. */
    let modifier: PushToTalkBinding | undefined;
    const onKeyDown = (event: KeyboardEvent) => {
      // Whatever it is, the page around has no part in it.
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
