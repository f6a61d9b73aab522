import type { Release } from '#src/core/contracts/release.ts';

/** How long the content may stand still before a swipe counts as over. */
const SETTLE_MS = 150;

/** Knows whether a finger, or the momentum that it left, moves the content. */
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

  /** The content has moved: momentum goes on. */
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
