import type { Release } from '#src/core/contracts/release.ts';

const TEXT_FIELD = 'input, textarea, [contenteditable]:not([contenteditable=false])';

/**
 * Browsers let a frame take the keyboard at any moment, and it would read what somebody writes beside it. So while they
 * write, only Tab leads into the frame, or their pointer: that is felt by a sheet which lies over the frame until then.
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
    // While the frame is still getting it, nobody else can.
    setTimeout(() => taken.focus());
    onTaken();
  };
  window.addEventListener('blur', onBlur, { signal: end.signal });
  keepFor(document.activeElement);
  return () => end.abort();
}
