/** One task at a time for each key. The next one begins when all before it have ended, whatever came of them. */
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

  /** Completes when all that run or wait by now have ended. */
  async ended(): Promise<void> {
    await Promise.allSettled(this.#tails.values());
  }
}

const tasks = new SerialTasks();

/** The keys are those of the whole program. */
export const runSerialByKey = <Result>(key: string, task: () => Promise<Result>): Promise<Result> =>
  tasks.run(key, task);
