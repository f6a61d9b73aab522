import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import { queryRelaySet, type ReadingPool } from '#src/core/relay/relay-set-query.ts';

export interface AccountRelaysAnswer {
  readonly events: readonly NostrEvent[];
  /** The relays that have sent what they hold. */
  readonly answered: readonly RelayUrl[];
  /** Every relay has, so there is nothing newer. */
  readonly isComplete: boolean;
}

/** What the others get, once the first has answered, when one of them could not be reached for a while. */
const GRACE_MS = 2_000;

/** Asks each relay of an account for what it keeps there. One that is gone for good does not hold up every change. */
export async function queryAccountRelays(
  pool: ReadingPool,
  relays: readonly string[],
  filters: readonly NostrFilter[],
  signal: AbortSignal,
): Promise<AccountRelaysAnswer> {
  const graceMs = relays.some(isRelayCoolingDown) ? GRACE_MS : undefined;
  const { answered, events } = await queryRelaySet(pool, relays, filters, signal, { graceMs });
  return { answered, events, isComplete: relays.length > 0 && answered.length === relays.length };
}
