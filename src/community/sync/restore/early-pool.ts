import type { RelayPool, RequestTurn } from '#src/core/contracts/relay.ts';
import { relayWith } from '#src/core/relay/patient-relay.ts';

type Pool = Pick<RelayPool, 'relay'>;

/**
 * Enough to find and restore lost messages. Many relays allow ten requests at once, and then one every six seconds, so
 * most are left to the user.
 */
const MAX_EARLY = 4;
/** By relay, how many requests this page has sent early. */
const earlyCounts = new Map<string, number>();

/**
 * The same relays, for overdue checks. With the turn `later`, requests can wait for half a minute, and a short visit is
 * over by then. So the first ones don't get it.
 */
export const earlyPool = (pool: Pool): Pool => ({
  relay: (url) => relayWith(pool.relay(url), () => ({ turn: nextTurn(url) })),
});

function nextTurn(url: string): RequestTurn {
  const count = earlyCounts.get(url) ?? 0;
  if (count >= MAX_EARLY) return 'later';
  earlyCounts.set(url, count + 1);
  return 'bulk';
}
