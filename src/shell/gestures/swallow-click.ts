/**
 * Some platforms end a long press with a click, which could hit whatever the press has opened. Swallows that click. The
 * signal aborts after the click or at the next press.
 */
export function swallowClick(): AbortController {
  const stop = new AbortController();
  const options = { capture: true, signal: stop.signal };
  const forget = () => stop.abort();
  window.addEventListener('pointerdown', forget, options);
  window.addEventListener(
    'click',
    (event) => {
      forget();
      if (event.detail === 0) return; // triggered by keyboard
      event.preventDefault();
      event.stopPropagation();
    },
    options,
  );
  return stop;
}
