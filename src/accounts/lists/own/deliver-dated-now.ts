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
import type { Edition } from './editions.ts';

/** All relays accept dates that are this close. */
const NEAR_SECS = 60;

interface Redating {
  /** Signs the same edition with another date. */
  readonly signAt: (createdAtSecs: number) => Promise<NostrEvent>;
  readonly timeoutMs: number;
  /** What these relays have, to date the edition after it. */
  readonly known?: readonly Edition[] | undefined;
}

/** For editions that the account signs itself. */
export const redatingBy = ({ method, signer }: SignedInUser, { content, kind, tags }: NostrEvent): Redating => ({
  signAt: (created_at) => signer.signEvent({ kind, tags, content, created_at }),
  timeoutMs: publishTimeoutFor(method),
});

/**
 * Sends an edition that is dated ahead again with the present date, to relays that may have refused it. Resolves to the
 * event with that date if no relay lacks the edition any more, and never rejects.
 */
export async function deliverDatedNow(
  pool: RelayPool,
  { created_at, id }: NostrEvent,
  relays: readonly string[],
  { known = [], signAt, timeoutMs }: Redating,
): Promise<NostrEvent | undefined> {
  const latestSecs = nowSeconds() + NEAR_SECS;
  if (created_at <= latestSecs) return undefined;
  const dates = known.map((edition) => edition.created_at).filter((secs) => secs <= latestSecs);
  try {
    const event = await signAt(Math.max(nowSeconds(), ...dates.map((secs) => secs + 1)));
    const answers = sendToEach(pool, event, relays, timeoutMs);
    const { accepted, errors } = await resultOf(answers);
    if (accepted.length === 0) return undefined;
    await passOnOutboxRecord(id, answers, pool.writeRelays);
    // Relays that have the edition dated ahead refuse this one as older.
    return errors.every(isObsoleteFor) ? event : undefined;
  } catch {
    return undefined; // The next change tries again.
  }
}
