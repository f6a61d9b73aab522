import { steadyMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';

const FIRST_BACKOFF_MS = 60_000;
const MAX_BACKOFF_MS = 3_600_000;

/** Repairs that no relay has confirmed yet. Limits how often a relay that never accepts them is tried. */
const repairs = new Map<Pubkey, { readonly atMs: number; readonly streak: number }>();

/** The delay after this many repairs in a row. */
const repairBackoffMs = (streak: number): number =>
  Math.min(FIRST_BACKOFF_MS * 2 ** Math.max(0, streak - 1), MAX_BACKOFF_MS);

/** When to check a list again whose repair is pending. */
export const nextRepairMs = (pubkey: Pubkey): number => repairBackoffMs(repairs.get(pubkey)?.streak ?? 0);

/** Returns `false` if the result of the last repair may not be visible yet. */
export function claimRepair(pubkey: Pubkey): boolean {
  const { atMs, streak } = repairs.get(pubkey) ?? { atMs: -Infinity, streak: 0 };
  if (steadyMs() - atMs < repairBackoffMs(streak)) return false;
  registerExitReset('community list repairs', () => repairs.clear());
  repairs.set(pubkey, { atMs: steadyMs(), streak: streak + 1 });
  return true;
}

export const endRepairs = (pubkey: Pubkey): void => void repairs.delete(pubkey);
