import { useEffect, useEffectEvent } from 'react';

/**
 * Rendered while a menu is loading. Any press or key then cancels it; otherwise it would open on what the user has gone
 * to meanwhile.
 */
export function UntilNextInput({ onInput }: { readonly onInput: () => void }): null {
  const cancel = useEffectEvent(onInput);
  useEffect(() => {
    const end = new AbortController();
    for (const type of ['pointerdown', 'keydown']) {
      window.addEventListener(type, () => cancel(), { capture: true, signal: end.signal });
    }
    return () => end.abort();
  }, []);
  return null;
}
