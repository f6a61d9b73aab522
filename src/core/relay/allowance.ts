import { steadyMs } from '../clock.ts';

/** So many at once, and one more after each pause. Whoever takes more than is left waits the longer afterwards. */
export class Allowance {
  readonly #size: number;
  readonly #pauseMs: number;
  #left: number;
  #countedMs = steadyMs();

  constructor(size: number, pauseMs: number) {
    this.#size = size;
    this.#pauseMs = pauseMs;
    this.#left = size;
  }

  get left(): number {
    return Math.min(this.#size, this.#left + (steadyMs() - this.#countedMs) / this.#pauseMs);
  }

  take(count = 1): void {
    this.#left = this.left - count;
    this.#countedMs = steadyMs();
  }

  /** How long until so many are left. */
  msUntil(count: number): number {
    return Math.max(0, (count - this.left) * this.#pauseMs);
  }
}
