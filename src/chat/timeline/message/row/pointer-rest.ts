const REST_MS = 50;

/** There is one pointer, so one timer serves all rows. */
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * For `onPointerEnter`: calls back when the pointer has moved here and has not gone on by then. A list that moves under
 * a pointer at rest, with each message that comes, asks for nothing.
 */
export function whenPointerRests(row: Element, callback: () => void): void {
  clearTimeout(timer);
  const start = () => {
    clearTimeout(timer);
    timer = setTimeout(callback, REST_MS);
  };
  row.addEventListener('pointermove', start, { once: true });
}
