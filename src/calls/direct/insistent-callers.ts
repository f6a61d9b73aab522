import { BoundedMap } from '#src/core/bounded-map.ts';
import { steadyMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';

const MAX_CALLERS = 256;
/** How long a call counts. */
const WINDOW_MS = 120_000;
/** Three declined calls, or six that the caller ended. */
const LIMIT = 6;
const WEIGHTS = { declined: 2, ended: 1 } as const;

/** Recognises callers who call again and again, so that their calls can stop ringing for a while. */
export class InsistentCallers {
  /** The times of each caller's recent calls, as often as the call weighs. */
  readonly #calls = new BoundedMap<Pubkey, readonly number[]>(MAX_CALLERS);
  readonly #reportedMs = new BoundedMap<Pubkey, number>(MAX_CALLERS);

  note(caller: Pubkey, outcome: keyof typeof WEIGHTS): void {
    const times = Array.from({ length: WEIGHTS[outcome] }, steadyMs);
    this.#calls.renew(caller, [...this.#recent(caller), ...times].slice(-LIMIT));
  }

  /** Call this when the user accepts a call: after a bad connection, people call again. */
  forget(caller: Pubkey): void {
    this.#calls.delete(caller);
  }

  has(caller: Pubkey): boolean {
    return this.#recent(caller).length >= LIMIT;
  }

  /** Whether to tell the user about a call that didn't ring. Only true for the first of several. */
  isReportDue(caller: Pubkey): boolean {
    if (steadyMs() - (this.#reportedMs.get(caller) ?? -Infinity) < WINDOW_MS) return false;
    this.#reportedMs.renew(caller, steadyMs());
    return true;
  }

  #recent(caller: Pubkey): readonly number[] {
    return (this.#calls.get(caller) ?? []).filter((ms) => steadyMs() - ms < WINDOW_MS);
  }
}
