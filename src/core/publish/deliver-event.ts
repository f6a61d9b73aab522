import type { NostrEvent } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { firstAcceptance } from '../relay/several-relays.ts';
import { deleteOutboxRecord, enqueueOutbox, passOnOutboxRecord } from './outbox.ts';
import { type RelayAnswers, type RelaySetPublishResult, resultOf, sendToEach } from './publish-to-relay-set.ts';

const TIMEOUT_MS = 8_000;

/** One relay, every relay of a set, or if neither is given, the relays that the account writes to. */
export interface PublishTargets {
  readonly relay?: string;
  readonly relays?: readonly string[];
}

/** The account's own relays are only known if the pool tells them. */
type SendingPool = Pick<RelayPool, 'relay'> & Partial<Pick<RelayPool, 'writeRelays'>>;

/**
 * Sends an event to all relays and resolves when they have answered. Those that didn't accept it get it later: from the
 * outbox if none has accepted it, otherwise as owed events.
 */
export async function deliverEvent(
  pool: SendingPool,
  event: NostrEvent,
  { relays }: { readonly relays: readonly string[] },
  timeoutMs: number,
): Promise<RelaySetPublishResult> {
  const answers = sendToEach(pool, event, relays, timeoutMs);
  const [result] = await Promise.all([resultOf(answers), passOn(pool, event, answers)]);
  return result;
}

/** The same, but resolves as soon as one relay has accepted the event, and rejects if none does. */
export async function deliverToFirst(
  pool: SendingPool,
  event: NostrEvent,
  { relay, relays = pool.writeRelays ?? [] }: PublishTargets,
  timeoutMs: number,
): Promise<void> {
  if (relay) {
    await pool.relay(relay).event(event, { signal: AbortSignal.timeout(timeoutMs) });
    return deleteOutboxRecord(event.id).catch(ignoreFailure);
  }
  const answers = sendToEach(pool, event, relays, timeoutMs);
  const passing = passOn(pool, event, answers);
  await firstAcceptance([...answers.values()]);
  await passing;
}

/**
 * For editions that every relay should have, although one is enough for the user. If no relay accepts it now, this
 * rejects with `message`, and nothing is sent later.
 */
export async function publishToEachRelay(
  pool: Pick<RelayPool, 'relay'>,
  relays: readonly string[],
  event: NostrEvent,
  message: string,
): Promise<void> {
  // On a full device, the event is sent only now.
  await enqueueOutbox(event, undefined, relays, { inheritPendingTargets: false }).catch(ignoreFailure);
  try {
    await deliverToFirst(pool, event, { relays }, TIMEOUT_MS);
  } catch (cause) {
    await deleteOutboxRecord(event.id).catch(ignoreFailure);
    throw new Error(message, { cause });
  }
}

/** Resolves when the first relay has accepted the event and the others are owed it, or when all have refused it. */
const passOn = (pool: SendingPool, { id }: NostrEvent, answers: RelayAnswers): Promise<void> =>
  Promise.any(answers.values())
    .then(() => passOnOutboxRecord(id, answers, pool.writeRelays))
    .catch(ignoreFailure);

/** If the outbox can't be updated, the event is sent once more, and relays recognise it by its id. */
const ignoreFailure = () => {};
