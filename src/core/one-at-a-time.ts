/** Ignores repeated calls while a task with the same key is running. Signers can be slow, and users click again. */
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
