import { sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { newestOf } from '../model/newest-by.ts';

const TIMEOUT_MS = 5_000;
/** When to check whether a new group exists, in milliseconds after the request. */
const GROUP_CREATE_POLL_SCHEDULE: readonly number[] = [0, 750, 2_000, 4_500];

/** The group's current metadata on the relay. Rejects when the relay doesn't answer. */
export async function readGroupMetadata(
  relay: Pick<RelayClient, 'query'>,
  groupId: string,
  relayKey: Pubkey | undefined,
): Promise<NostrEvent | undefined> {
  const filter = { kinds: [GROUP_METADATA_KIND], '#d': [groupId], ...(relayKey && { authors: [relayKey] }) };
  const events = await relay.query([filter], { timeoutMs: TIMEOUT_MS });
  return newestOf(events);
}

/** Resolves to whether the relay has created the group. Relays without support for groups accept the request too. */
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
