// Further communities on the chat's relays, and a member who has joined them.
import type { Page } from 'playwright-core';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { editionBindingKey, everyoneEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { DEFAULT_EVERYONE_PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { serializeEveryone } from '#src/community/protocol/roster/role-content.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { signCommunityListFragments } from '#src/community/sync/list/publish-fragments.ts';
import { memberNamed, type MemberName } from '../network/seed-members.ts';
import { seededCommunity } from '../network/seed-community.ts';
import { openChat, SETTLED_MS } from './chat.ts';
import { stream as mainStream } from './write-message.ts';

/**
 * With its metadata and the role for everyone, each community opens with ten editions.
 */
const CHANNELS = 8;
/** Nobody has written in them since. */
const FOUNDED_AGO_MS = 86_400_000;

/** Creates `count` communities in addition to the main one, and adds them to the member's list. */
export async function joinCommunities(name: MemberName, count: number): Promise<readonly Community[]> {
  const { relays } = (await openChat()).network;
  const urls = relays.map(({ url }) => url);
  const { pubkey, secretKey } = memberNamed(name);
  const user = { method: 'nsec', pubkey, signer: new SecretKeySigner(secretKey) } as const;
  const founded = Array.from(
    { length: count },
    (_, at) => freshCommunity(`Harbour ${at}`, memberNamed('owner').pubkey, urls).community,
  );
  // The main community stays first in the list, followed by the new ones. `added_at` is read
  // before the clock is moved, so the member joined now, although the communities are a day old.
  const entries = [seededCommunity(urls), ...founded].map((community) => {
    // Takes `control_root` out of the material, so it is in neither `seed` nor `current`. Both
    // hold the same object, as nothing has changed since joining.
    const { control_root: _, ...material } = joinMaterialFromCommunity(
      { ...community, privateChannels: [] },
      { relays: urls },
    );
    return { community_id: community.idHex, seed: material, current: material, added_at: nowMs() };
  });
  // The offset applies to everything that reads the app's clock, such as `nowSeconds` in
  // `openingOf`. It has to stay until the list is signed, which starts only after all editions are
  // wrapped.
  setClockOffset(-FOUNDED_AGO_MS);
  const events = [
    ...(await Promise.all(founded.map(openingOf))).flat(),
    ...(await signCommunityListFragments(user, { entries, tombstones: [] })),
  ];
  resetClockOffset();
  // Every relay gets all events, so it doesn't matter which one the app asks.
  for (const relay of relays) relay.add(...events);
  return founded;
}

/** How many logins the app sends to a relay after a reload, up to and including the one for the main chat. */
export async function loginsBeforeChat(page: Page): Promise<number> {
  // Lets the page settle first. The listener is then added before the reload, because the first
  // logins could otherwise be missed.
  await page.waitForTimeout(SETTLED_MS);
  // Holds public keys from all sockets together, so a key that logs in twice or on two relays
  // counts once. Logins with keys A, A, B and then the main chat's give 3.
  const logins = new Set<string>();
  const isThrough = new Promise<void>((resolve) => {
    page.on('websocket', (socket) =>
      socket.on('framesent', ({ payload }) => {
        const [type, login] = JSON.parse(String(payload)) as [string, NostrEvent];
        // The type is checked first, because the second item is an event only in an `AUTH` frame.
        // Once the main chat's key is in the set, later logins no longer change the result.
        if (type !== 'AUTH' || logins.has(mainStream.pk)) return;
        logins.add(login.pubkey);
        if (login.pubkey === mainStream.pk) resolve();
      }),
    );
  });
  await page.reload();
  await isThrough;
  return logins.size;
}

/**
 * Builds the editions that found a community. The owner signs each of them, and the community's
 * control key wraps it.
 */
function openingOf(community: Community): Promise<NostrEvent[]> {
  const owner = memberNamed('owner');
  const write = (vsk: string, entityId: Uint8Array, content: string) => {
    const binding = editionBindingKey(community.id);
    // Version 1 is right for all of them, because each is the first edition of its entity: the
    // community, its role for everyone, or a channel with a random id.
    const fields = { actorPubkey: owner.pubkey, version: 1, createdAtSecs: nowSeconds() };
    const head = { ...fields, vsk, entityId, content, binding };
    return wrapControlEdition(
      buildControlEditionRumor(head),
      controlWriteKey(community),
      new SecretKeySigner(owner.secretKey),
    );
  };
  return Promise.all([
    write(EDITION.metadata, community.id, JSON.stringify({ name: community.name, relays: community.relays })),
    write(EDITION.role, everyoneEntityId(community.id), serializeEveryone(DEFAULT_EVERYONE_PERMISSIONS)),
    ...Array.from({ length: CHANNELS }, (_, at) =>
      write(EDITION.channel, randomKey32(), JSON.stringify({ name: `channel ${at}`, private: false })),
    ),
  ]);
}
