import { steadyMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';

const FIRST_BACKOFF_MS = 60_000;
const MAX_BACKOFF_MS = 3_600_000;

/** Repairs that no relay has confirmed yet. A relay that never takes one must not get it for ever. */
const repairs = new Map<Pubkey, { readonly atMs: number; readonly streak: number }>();

/** How long the next repair waits after this many in a row. */
const repairBackoffMs = (streak: number): number =>
  Math.min(FIRST_BACKOFF_MS * 2 ** Math.max(0, streak - 1), MAX_BACKOFF_MS);

/** When to look again at a list whose repair is pending. */
export const nextRepairMs = (pubkey: Pubkey): number => repairBackoffMs(repairs.get(pubkey)?.streak ?? 0);

/** False while the last repair may still be on its way to be seen. */
export function claimRepair(pubkey: Pubkey): boolean {
  const { atMs, streak } = repairs.get(pubkey) ?? { atMs: -Infinity, streak: 0 };
  if (steadyMs() - atMs < repairBackoffMs(streak)) return false;
  registerExitReset('community list repairs', () => repairs.clear());
  repairs.set(pubkey, { atMs: steadyMs(), streak: streak + 1 });
  return true;
}

export const endRepairs = (pubkey: Pubkey): void => void repairs.delete(pubkey);
