import type { Release } from '#src/core/contracts/release.ts';

const TEXT_FIELD = 'input, textarea, [contenteditable]:not([contenteditable=false])';

/**
 * Browsers let a frame take the keyboard focus at any time, and it could then read what the user types outside of it.
 * So while the user is in a text field, only the Tab key or the pointer can move the focus into the frame. A
 * transparent sheet over the frame detects the pointer.
 */
export function keepKeyboard(frame: HTMLElement, sheet: HTMLElement, onTaken: () => void): Release {
  let field: HTMLElement | undefined;
  const keepFor = (element: EventTarget | null) => {
    field = element instanceof HTMLElement && element.matches(TEXT_FIELD) ? element : undefined;
    sheet.hidden = !field;
  };
  const end = new AbortController();
  const options = { capture: true, signal: end.signal };
  const onPointer = ({ target }: Event) => keepFor(target === sheet ? null : document.activeElement);
  document.addEventListener('pointermove', onPointer, options);
  document.addEventListener('pointerdown', onPointer, options);
  document.addEventListener('focusin', ({ target }) => keepFor(target), options);
  document.addEventListener('keydown', ({ key }) => keepFor(key === 'Tab' ? null : document.activeElement), options);
  const onBlur = () => {
    if (!field || document.activeElement !== frame) return;
    const taken = field;
    // The focus can only be taken back once the frame has fully received it.
    setTimeout(() => taken.focus());
    onTaken();
  };
  window.addEventListener('blur', onBlur, { signal: end.signal });
  keepFor(document.activeElement);
  return () => end.abort();
}
