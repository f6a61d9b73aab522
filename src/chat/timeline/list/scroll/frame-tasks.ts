/** What waits for the next frame, each thing once however often it is asked for. */
export class FrameTasks {
  readonly #tasks = new Map<string, () => void>();
  #frame = 0;

  request(name: string, task: () => void): void {
    if (this.#tasks.size === 0) this.#frame = requestAnimationFrame(this.#run);
    this.#tasks.set(name, task);
  }

  cancel(): void {
    cancelAnimationFrame(this.#frame);
    this.#tasks.clear();
  }

  readonly #run = (): void => {
    const due = [...this.#tasks.values()];
    this.#tasks.clear(); // what a task asks for comes a frame later
    for (const task of due) task();
  };
}
