import { sleep } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import { queryRelaySet, type ReadingPool, type RelaySetQueryOptions } from '#src/core/relay/relay-set-query.ts';

export interface AccountRelaysAnswer {
  readonly events: readonly NostrEvent[];
  /** The relays that have sent all they have. */
  readonly answered: readonly RelayUrl[];
  /** Whether every relay has, so that there can't be anything newer. */
  readonly isComplete: boolean;
}

/** How long a relay that was unreachable before may take after all others have finished. */
const GRACE_MS = 1_000;

/**
 * Queries each relay of an account for the account's own data. A relay that is gone for good doesn't delay every
 * change.
 */
export async function queryAccountRelays(
  pool: ReadingPool,
  relays: readonly string[],
  filters: readonly NostrFilter[],
  signal: AbortSignal,
  options?: Pick<RelaySetQueryOptions, 'cache' | 'timeoutMs'>,
): Promise<AccountRelaysAnswer> {
  const lost = relays.filter(isRelayCoolingDown);
  const others = relays.filter((relay) => !lost.includes(relay));
  const groups = lost.length > 0 && others.length > 0 ? [others, lost] : [relays];
  const end = new AbortController();
  const asked = groups.map((urls) =>
    queryRelaySet(pool, urls, filters, AbortSignal.any([signal, end.signal]), options),
  );
  await asked[0];
  await Promise.race([Promise.all(asked), sleep(GRACE_MS, end.signal)]);
  end.abort();

  const answers = await Promise.all(asked);
  const answered = answers.flatMap((answer) => answer.answered);
  return {
    events: answers.flatMap(({ events }) => events),
    answered,
    isComplete: relays.length > 0 && answered.length === relays.length,
  };
}
