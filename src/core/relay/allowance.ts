import { steadyMs } from '../clock.ts';

/**
 * A token bucket: it holds up to `size` tokens and gets a new one after each pause. Taking more than are left makes the
 * next wait longer.
 */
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

  /** Takes this many only if they are left, and returns whether they were. */
  takeIfLeft(count: number): boolean {
    const isEnough = this.left >= count;
    if (isEnough) this.take(count);
    return isEnough;
  }

  /** How long until `count` tokens are left. */
  msUntil(count: number): number {
    return Math.max(0, (count - this.left) * this.#pauseMs);
  }
}
