// The channels in which many messages are written during the absence.
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { editionBindingKey } from '#src/community/protocol/keys/entity-ids.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { bytesToHex } from '@noble/hashes/utils.js';
import { publishSettings } from '../e2e/support/published-settings.ts';
import { writeMessages } from '../e2e/support/written-messages.ts';
import type { TestRelay } from '../network/relay.ts';
import { seededCommunity } from '../network/seed-community.ts';
import { fixedBytes, memberNamed } from '../network/seed-members.ts';
import { READERS, ROOMS, WRITERS } from './plan-absence.ts';

const DAY_MS = 86_400_000;

/**
 * Creates the channels with messages of the last days. The readers subscribe to all of them and have read everything.
 */
export async function openRooms(relays: readonly TestRelay[]): Promise<void> {
  const community = seededCommunity(relays.map(({ url }) => url));
  const owner = memberNamed('owner');
  // Shared by all channel editions, which therefore carry the same version and second of creation.
  // The actor is the member whose key signs them below.
  const fields = {
    actorPubkey: owner.pubkey,
    binding: editionBindingKey(community.id),
    version: 1,
    createdAtSecs: nowSeconds(),
  };
  const events: NostrEvent[] = [];
  for (const name of ROOMS) {
    // The channel's id bytes are derived from its name with the same text as for `ids` below. If
    // the two differed, the subscriptions and read positions would belong to channels that nobody
    // created.
    const edition = buildChannelEdition(fixedBytes(`channel ${name}`), { name, private: false }, fields);
    events.push(await wrapControlEdition(edition, controlWriteKey(community), new SecretKeySigner(owner.secretKey)));
    for (const [at, writer] of WRITERS.entries()) {
      // Spreads the messages over past days, one writer a day. With three writers, the first wrote
      // three days ago, the second two and the last one, so nothing is less than a day old.
      const ms = Date.now() - (WRITERS.length - at) * DAY_MS;
      events.push(...(await writeMessages(name, [{ text: `Calm in ${name}, says ${writer}`, ms }], writer)));
    }
  }
  // Each relay gets the full set, so no channel depends on a single relay.
  for (const relay of relays) relay.add(...events);

  const ids = ROOMS.map((name) => bytesToHex(fixedBytes(`channel ${name}`)));
  const topicSubscriptions = ids.map((id) => `${community.idHex}:${id}`);
  // Positions are in seconds. The newest message above is a day old, so this moment lies after all
  // of them.
  const readState = Object.fromEntries(ids.map((id) => [tavrineChannelReadKey(id), nowSeconds()]));
  for (const reader of READERS) {
    // Devices ignore an account's read positions if it has no general settings.
    await publishSettings(relays, reader, {});
    await publishSettings(relays, reader, { topicSubscriptions }, 'rail');
    await publishSettings(relays, reader, { readState }, 'read-state');
  }
}
