import { normalizeRelayList } from '../config/relay-url.ts';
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

/** Sends an event to all relays concurrently and reports which of them accepted it. Never rejects. */
export async function publishToRelaySet(
  pool: Pick<RelayPool, 'relay'>,
  event: NostrEvent,
  relays: readonly string[],
  timeoutMs: number,
): Promise<RelaySetPublishResult> {
  return resultOf(sendToEach(pool, event, relays, timeoutMs));
}

/** The answer of each relay. */
export type RelayAnswers = ReadonlyMap<RelayUrl, Promise<void>>;

export function sendToEach(
  pool: Pick<RelayPool, 'relay'>,
  event: NostrEvent,
  relays: readonly string[],
  timeoutMs: number,
): RelayAnswers {
  const signal = AbortSignal.timeout(timeoutMs);
  const send = async (url: RelayUrl) => pool.relay(url).event(event, { signal });
  const answers = new Map(normalizeRelayList(relays).map((url) => [url, send(url)]));
  holdTabLock(deliveryLock(event.id), Promise.allSettled(answers.values()));
  return answers;
}

export async function resultOf(answers: RelayAnswers): Promise<RelaySetPublishResult> {
  const urls = [...answers.keys()];
  const outcomes = await Promise.allSettled(answers.values());
  return {
    accepted: urls.filter((_, index) => outcomes[index]?.status === 'fulfilled'),
    rejected: urls.filter((_, index) => outcomes[index]?.status === 'rejected'),
    errors: outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : [])),
  };
}
