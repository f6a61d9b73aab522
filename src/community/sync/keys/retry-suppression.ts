// Remembers blobs that can't be decrypted. They are received again with every sync, and each attempt costs the signer a
// decryption and may prompt the user.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { steadyMs } from '#src/core/clock.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';

const SUPPRESSED_MS = 3_600_000;

/** Time of the failure, in `steadyMs`. */
const failures = new BoundedMap<string, number>(4_096);

/** `label`: the purpose for which the blob was read. */
const keyOf = (label: string, sender: Pubkey, wrapped: string): string => JSON.stringify([label, sender, wrapped]);

/** Whether decrypting the same blob failed within the last hour. */
export function isSuppressed(label: string, sender: Pubkey, wrapped: string, now = steadyMs()): boolean {
  const failedMs = failures.get(keyOf(label, sender, wrapped));
  return failedMs !== undefined && now - failedMs < SUPPRESSED_MS;
}

export function suppressRetry(label: string, sender: Pubkey, wrapped: string, now = steadyMs()): void {
  registerExitReset('blob retries', clearRetrySuppression);
  failures.set(keyOf(label, sender, wrapped), now);
}

const clearRetrySuppression = (): void => failures.clear();
