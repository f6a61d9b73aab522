// Each edition of a list must be later than the one before. So if an app has once written it with a clock that was ahead,
// relays that refuse future dates would refuse every later change too.
import { nowSeconds } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { isObsoleteFor } from '#src/core/publish/final-refusal.ts';
import { passOnOutboxRecord } from '#src/core/publish/outbox.ts';
import { publishTimeoutFor } from '#src/core/publish/publish-timeout.ts';
import { resultOf, sendToEach } from '#src/core/publish/publish-to-relay-set.ts';

/** All relays accept dates that are this close. */
const NEAR_SECS = 60;

/**
 * Sends an edition that is dated ahead again with the present date, to relays that may have refused it. Resolves to
 * whether no relay lacks it any more, and never rejects. `lastSecs`: the date of what these relays have.
 */
export async function deliverDatedNow(
  pool: RelayPool,
  { method, signer }: SignedInUser,
  { content, created_at, id, kind, tags }: NostrEvent,
  relays: readonly string[],
  lastSecs = 0,
): Promise<NostrEvent | undefined> {
  if (created_at <= nowSeconds() + NEAR_SECS) return undefined;
  const presentSecs = Math.max(nowSeconds(), lastSecs + 1);
  try {
    const event = await signer.signEvent({ kind, tags, content, created_at: presentSecs });
    const answers = sendToEach(pool, event, relays, publishTimeoutFor(method));
    const { accepted, errors } = await resultOf(answers);
    if (accepted.length === 0) return undefined;
    await passOnOutboxRecord(id, answers, pool.writeRelays);
    // Relays that have the edition dated ahead refuse this one as older.
    return errors.every(isObsoleteFor) ? event : undefined;
  } catch {
    return undefined; // The next change tries again.
  }
}
