import { sleep } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { loadDmRows } from '#src/dm/store/conversation-list.ts';

const PATIENCE_MS = 3_000;

/** The conversations whose messages don't count as requests: known ones, and those in which the account has written. */
export async function findKnownConversations(self: Pubkey, known: readonly string[]): Promise<string[]> {
  const rows = await Promise.race([loadDmRows(self).catch(() => []), sleep(PATIENCE_MS).then(() => [])]);
  const written = rows.flatMap(({ key, mine }) => (mine ? [key] : []));
  return [...new Set([...known, ...written])].toSorted();
}
