import type { Release } from '#src/core/contracts/release.ts';

/**
 * Keys pressed while an input method is composing, for instance a Japanese word, belong to the input method: Escape
 * then cancels the composition instead of closing or clearing anything. This hides these events from the rest of the
 * app.
 */
export function keepInputMethodKeys(): Release {
  const keep = (event: KeyboardEvent) => {
    // Some browsers end the composition before they report the key that ended it. Key code 229 is then the only sign.
    if (event.isComposing || event.keyCode === 229) event.stopImmediatePropagation();
  };
  window.addEventListener('keydown', keep, true);
  return () => window.removeEventListener('keydown', keep, true);
}
