import { nowSeconds } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { publishToRelaySet } from '#src/core/publish/publish-to-relay-set.ts';

const REQUEST_TO_VANISH_KIND = 62;
const TIMEOUT_MS = 10_000;

export interface VanishRequest {
  readonly event: NostrEvent;
  /** The relays that haven't accepted it. */
  readonly missing: readonly RelayUrl[];
}

/**
 * Asks all relays to delete everything that the account has written (NIP-62). Rejects unless a relay that the account
 * publishes to has accepted the request; whether the others comply is up to them.
 */
export async function requestToVanish(
  pool: RelayPool,
  { signer }: SignedInUser,
  relays: readonly string[],
): Promise<VanishRequest> {
  const event = await signer.signEvent({
    kind: REQUEST_TO_VANISH_KIND,
    content: '',
    tags: [['relay', 'ALL_RELAYS']],
    created_at: nowSeconds(),
  });
  await pool.event(event, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  return askMissing(pool, { event, missing: normalizeRelayList(relays) });
}

/** Sends the request to the relays that lack it. Never rejects. */
export async function askMissing(pool: RelayPool, { event, missing }: VanishRequest): Promise<VanishRequest> {
  const { rejected } = await publishToRelaySet(pool, event, missing, TIMEOUT_MS);
  return { event, missing: rejected };
}
