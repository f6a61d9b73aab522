// What a module keeps in memory belongs to an account. Logging out and switching accounts run every reset.
import type { Release } from './contracts/release.ts';

type ExitReset = () => void | Promise<void>;

const resets = new Map<string, ExitReset>();

/** One reset a module, under its name; called by the module's start function or by its first use. */
export function registerExitReset(name: string, reset: ExitReset): Release {
  resets.set(name, reset);
  return () => {
    if (resets.get(name) === reset) resets.delete(name);
  };
}

/** Runs all resets; one that fails keeps none of the others from running. Returns the names of those that failed. */
export async function runExitResets(): Promise<string[]> {
  const entries = [...resets];
  const outcomes = await Promise.allSettled(entries.map(async ([, reset]) => reset()));
  return entries.flatMap(([name], index) => (outcomes[index]?.status === 'rejected' ? [name] : []));
}
