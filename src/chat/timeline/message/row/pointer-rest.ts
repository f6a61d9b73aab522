const REST_MS = 50;

/** There is one pointer, so one timer serves all rows. */
let timer: ReturnType<typeof setTimeout> | undefined;

/** For `onPointerEnter`: calls back unless the pointer has gone on by then, as over a list that scrolls under it. */
export function whenPointerRests(callback: () => void): void {
  clearTimeout(timer);
  timer = setTimeout(callback, REST_MS);
}
