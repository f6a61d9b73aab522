import { sleep } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { loadAnsweredConversations } from '#src/dm/store/conversation-list.ts';

const PATIENCE_MS = 3_000;

/** The conversations whose messages don't count as requests: known ones, and those in which the account has written. */
export async function findKnownConversations(self: Pubkey, known: readonly string[]): Promise<string[]> {
  const answered = loadAnsweredConversations(self).catch(() => []);
  const written = await Promise.race([answered, sleep(PATIENCE_MS).then(() => [])]);
  return [...new Set([...known, ...written])].toSorted();
}
