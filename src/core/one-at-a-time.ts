/**
 * Signers take their time. Whoever presses again meanwhile wants the same once, so for each key a task begins only when none
 * is running.
 */
export class OneAtATime {
  readonly #running = new Set<string>();

  async run(key: string, task: () => Promise<unknown>): Promise<void> {
    if (this.#running.has(key)) return;
    this.#running.add(key);
    try {
      await task();
    } finally {
      this.#running.delete(key);
    }
  }
}
