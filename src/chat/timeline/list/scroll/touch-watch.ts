import type { Release } from '#src/core/contracts/release.ts';

/** How long scrolling must pause before a swipe counts as finished. */
const SETTLE_MS = 150;

/** Knows whether a finger or the momentum after a swipe moves the content. */
export class TouchWatch {
  #isDown = false;
  #settling: ReturnType<typeof setTimeout> | undefined;
  readonly #onSettled: () => void;

  constructor(onSettled: () => void) {
    this.#onSettled = onSettled;
  }

  get isActive(): boolean {
    return this.#isDown || this.#settling !== undefined;
  }

  watch(area: Element): Release {
    const stop = new AbortController();
    const options = { passive: true, signal: stop.signal };
    const press = () => {
      this.#isDown = true;
      this.#endSettling();
    };
    const lift = () => {
      this.#isDown = false;
      this.#settle();
    };
    area.addEventListener('touchstart', press, options);
    area.addEventListener('touchend', lift, options);
    area.addEventListener('touchcancel', lift, options);
    return () => {
      stop.abort();
      this.#isDown = false;
      this.#endSettling();
    };
  }

  /** Call this when the content has scrolled: the momentum continues. */
  noteScroll(): void {
    if (this.#settling !== undefined) this.#settle();
  }

  #settle(): void {
    clearTimeout(this.#settling);
    this.#settling = setTimeout(() => {
      this.#settling = undefined;
      this.#onSettled();
    }, SETTLE_MS);
  }

  #endSettling(): void {
    clearTimeout(this.#settling);
    this.#settling = undefined;
  }
}
