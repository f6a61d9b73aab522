/**
 * Some platforms end a long press with a click. By then the finger may lie on what the press has opened. The signal
 * aborts as soon as that click or another press has come.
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
      if (event.detail === 0) return; // by a key
      event.preventDefault();
      event.stopPropagation();
    },
    options,
  );
  return stop;
}
