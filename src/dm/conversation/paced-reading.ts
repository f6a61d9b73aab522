import { steadyMs } from '#src/core/clock.ts';

/** How many times as long as a reading has taken the next one waits. */
const REST = 10;
const LONGEST_REST_MS = 60_000;

/**
 * Repeats a reading when its data has changed. Whoever sends messages causes such changes as often as they like, so there
 * is a pause after each reading.
 */
export class PacedReading {
  #running = 0;
  #restsUntilMs = 0;
  #again: (() => void) | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** Calls `again` once the pause is over. Of several requests, only the latest counts. */
  request(again: () => void): void {
    this.#again = again;
    this.#plan();
  }

  /** Measures a reading. */
  async run<Result>(read: () => Promise<Result>): Promise<Result> {
    const startMs = steadyMs();
    this.#running++;
    try {
      return await read();
    } finally {
      this.#running--;
      const nowMs = steadyMs();
      this.#restsUntilMs = nowMs + Math.min(REST * (nowMs - startMs), LONGEST_REST_MS);
      this.#plan();
    }
  }

  #plan(): void {
    clearTimeout(this.#timer);
    if (!this.#again || this.#running > 0) return;
    this.#timer = setTimeout(
      () => {
        const again = this.#again;
        this.#again = undefined;
        again?.();
      },
      Math.max(0, this.#restsUntilMs - steadyMs()),
    );
  }
}
