const tails = new Map<string, Promise<unknown>>();

/** Runs the task when every earlier one of the same key has settled, whatever came of it. */
export function runSerialByKey<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
  const result = (tails.get(key) ?? Promise.resolve()).then(task, task);
  tails.set(key, result);
  const leave = () => {
    if (tails.get(key) === result) tails.delete(key);
  };
  result.then(leave, leave);
  return result;
}
