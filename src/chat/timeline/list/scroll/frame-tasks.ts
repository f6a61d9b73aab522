/** Tasks for the next frame. Each name runs once, however often it is requested. */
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
    this.#tasks.clear(); // tasks requested from now on run in the next frame
    for (const task of due) task();
  };
}
