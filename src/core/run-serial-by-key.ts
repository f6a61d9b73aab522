/** Runs one task at a time per key. The next one starts when all earlier ones have ended, even if they failed. */
export class SerialTasks {
  readonly #tails = new Map<string, Promise<unknown>>();

  run<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
    const result = (this.#tails.get(key) ?? Promise.resolve()).then(task, task);
    this.#tails.set(key, result);
    const leave = () => {
      if (this.#tails.get(key) === result) this.#tails.delete(key);
    };
    result.then(leave, leave);
    return result;
  }

  /** Resolves when all tasks that are running or waiting now have ended. */
  async ended(): Promise<void> {
    await Promise.allSettled(this.#tails.values());
  }
}

const tasks = new SerialTasks();

/** The keys are shared by the whole app. */
export const runSerialByKey = <Result>(key: string, task: () => Promise<Result>): Promise<Result> =>
  tasks.run(key, task);
