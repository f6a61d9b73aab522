import { normalizeRelayList } from '../config/relay-url.ts';
import type { LoginMethod } from '../contracts/account.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { deliveryLock } from '../names/locks.ts';
import { holdTabLock } from './tab-locks.ts';

export interface RelaySetPublishResult {
  readonly accepted: readonly RelayUrl[];
  readonly rejected: readonly RelayUrl[];
  /** Why they rejected it, in the relay's own words if it gave a reason. */
  readonly errors: readonly unknown[];
}

const TIMEOUT_MS = 8_000;
/** The relay may require a login first, and a remote signer may have to ask the user. */
const ASKING_TIMEOUT_MS = 30_000;

/** How long a relay may take to accept an event, depending on how the account signs. */
export const publishTimeoutFor = (method: LoginMethod | undefined): number =>
  method === 'nsec' || method === 'extension' ? TIMEOUT_MS : ASKING_TIMEOUT_MS;

/** Sends an event to all relays concurrently and reports which of them accepted it. Never rejects. */
export async function publishToRelaySet(
  pool: Pick<RelayPool, 'relay'>,
  event: NostrEvent,
  relays: readonly string[],
  timeoutMs: number,
): Promise<RelaySetPublishResult> {
  const urls = normalizeRelayList(relays);
  const signal = AbortSignal.timeout(timeoutMs);
  const sending = Promise.allSettled(urls.map(async (url) => pool.relay(url).event(event, { signal })));
  holdTabLock(deliveryLock(event.id), sending);
  const outcomes = await sending;
  return {
    accepted: urls.filter((_, index) => outcomes[index]?.status === 'fulfilled'),
    rejected: urls.filter((_, index) => outcomes[index]?.status === 'rejected'),
    errors: outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : [])),
  };
}
