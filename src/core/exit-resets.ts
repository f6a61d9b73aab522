// In-memory state of a module belongs to the signed-in account. Logging out and switching accounts run every registered
// reset.
import type { Release } from './contracts/release.ts';

type ExitReset = () => void | Promise<void>;

const resets = new Map<string, ExitReset>();

/** Registers one reset per name. Call it in the module's start function or on first use. */
export function registerExitReset(name: string, reset: ExitReset): Release {
  resets.set(name, reset);
  return () => {
    if (resets.get(name) === reset) resets.delete(name);
  };
}

/** Runs all resets, even if some fail. Returns the names of the failed ones. */
export async function runExitResets(): Promise<string[]> {
  const entries = [...resets];
  const outcomes = await Promise.allSettled(entries.map(async ([, reset]) => reset()));
  return entries.flatMap(([name], index) => (outcomes[index]?.status === 'rejected' ? [name] : []));
}
