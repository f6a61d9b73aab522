import { sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { newestOf } from '../model/newest-by.ts';

const TIMEOUT_MS = 5_000;
/** When a new group is looked for, counted from its request. */
const GROUP_CREATE_POLL_SCHEDULE: readonly number[] = [0, 750, 2_000, 4_500];

/** How the relay describes a group now. Fails when it does not answer. */
export async function readGroupMetadata(
  relay: Pick<RelayClient, 'query'>,
  groupId: string,
  relayKey: Pubkey | undefined,
): Promise<NostrEvent | undefined> {
  const filter = { kinds: [GROUP_METADATA_KIND], '#d': [groupId], ...(relayKey && { authors: [relayKey] }) };
  const events = await relay.query([filter], { timeoutMs: TIMEOUT_MS });
  return newestOf(events);
}

/** Relays that know no groups take the request for one all the same. */
export async function waitForGroupMetadata(
  relay: Pick<RelayClient, 'query'>,
  groupId: string,
  relayKey: Pubkey | undefined,
  schedule = GROUP_CREATE_POLL_SCHEDULE,
): Promise<boolean> {
  let passedMs = 0;
  for (const atMs of schedule) {
    if (atMs > passedMs) await sleep(atMs - passedMs);
    passedMs = atMs;
    if (await readGroupMetadata(relay, groupId, relayKey).catch(() => undefined)) return true;
  }
  return false;
}
