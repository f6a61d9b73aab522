import type { Release } from '#src/core/contracts/release.ts';

/**
 * Keys with which somebody writes a Japanese word, say, are the input method's: its Escape drops the word, and neither
 * closes nor clears anything. Nothing else in the program hears of them.
 */
export function keepInputMethodKeys(): Release {
  const keep = (event: KeyboardEvent) => {
    // Some browsers end the composing before they tell of the key that has ended it; then only the code 229 is left.
    if (event.isComposing || event.keyCode === 229) event.stopImmediatePropagation();
  };
  window.addEventListener('keydown', keep, true);
  return () => window.removeEventListener('keydown', keep, true);
}
