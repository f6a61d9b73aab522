const REST_MS = 50;

/** There is only one pointer, so all rows share one timer. */
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * For `onPointerEnter`: calls back when the pointer has moved onto the row and stayed for a moment. Rows that move
 * under a resting pointer, as when messages arrive, don't trigger it.
 */
export function whenPointerRests(row: Element, callback: () => void): void {
  clearTimeout(timer);
  const start = () => {
    clearTimeout(timer);
    timer = setTimeout(callback, REST_MS);
  };
  row.addEventListener('pointermove', start, { once: true });
}
