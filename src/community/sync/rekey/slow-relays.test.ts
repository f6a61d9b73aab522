import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import { newMember } from '../channel.fixture.ts';
import { type KeyCommunity, openKeyCommunity } from './key-community.fixture.ts';
import type { RefoundProgress } from './types.ts';

let harbour: KeyCommunity;
beforeEach(async () => {
  harbour = await openKeyCommunity();
});
afterEach(() => harbour.close());

test('a ban completes on relays that limit the event rate, and sends no event twice after restarts', async () => {
  const { community, deviceOf, general, members, relays } = harbour;
  const [mod, alice, eve] = [await deviceOf('mod'), await deviceOf('alice'), await deviceOf('eve')];
  for (const device of [mod, alice, eve]) await device.join();
  await mod.ban(members.eve.pubkey);
  const crowd = Array.from({ length: 300 }, () => newMember().pubkey);
  const request = { keep: [members.alice.pubkey, ...crowd], onlyKeep: true, exclude: [members.eve.pubkey] };
  for (const relay of relays) relay.script({ pace: { events: 6, ms: 1_500 } });

  for (const stop of ['carrying', 'rolling', 'guestbook'] as const) {
    const onProgress = (progress: RefoundProgress) => {
      if (progress.step === stop && progress.done >= 1) mod.actLimit = mod.actCount;
    };
    await mod.refound({ ...request, onProgress }).catch(() => {});
    await mod.reload();
  }
  await mod.refound(request);
  for (const relay of relays) relay.script();
  await mod.say(general, 'after');
  for (const device of [alice, eve]) await device.follow();
  expect([mod.community.rootEpoch, await alice.read(general), await eve.read(general)]).toEqual([1n, ['after'], []]);

  const streams = [
    currentControlStreamKey(mod.community),
    currentGuestbookStreamKey(mod.community),
    deriveBaseRekeyPseudonymKey(community.root, community.id, 1n),
  ];
  for (const stream of streams) {
    const sent = new Map(
      relays.flatMap(({ events }) => events.flatMap((wrap) => (wrap.pubkey === stream.pk ? [[wrap.id, wrap]] : []))),
    );
    const rumors = [...sent.values()].map((wrap) => openStreamRumor(wrap, stream));
    const names = rumors.map(({ rumorId, tags }) => tags.find(([name]) => name === 'chunk')?.[1] ?? rumorId);
    expect(names.length).toBeGreaterThan(0);
    expect(names.toSorted()).toEqual([...new Set(names)].toSorted());
  }
}, 120_000);

test('a long key announcement is downloaded once from each relay, however often it is polled', async () => {
  const { community, deviceOf, members, relays } = harbour;
  const mod = await deviceOf('mod');
  const alice = await deviceOf('alice');
  const bob = await deviceOf('bob');
  // Imported now, to get the same module instances as the device.
  const { takePlaneWraps } = await import('../wire/take-plane-wraps.ts');
  for (const device of [mod, alice, bob]) await device.join();
  for (const device of [alice, bob]) await device.follow();
  const crowd = Array.from({ length: 400 }, () => newMember().pubkey);
  await mod.refound({ keep: [members.alice.pubkey, ...crowd] });

  let loaded = 0;
  for (const { access } of [alice, bob]) {
    const { pool } = access;
    const relay: typeof pool.relay = (url) => {
      const client = pool.relay(url);
      return {
        ...client,
        async *req(filters, options) {
          for await (const message of client.req(filters, options)) {
            if (message[0] === 'EVENT' && message[2].content.length > 10_000) loaded++;
            yield message;
          }
        },
      };
    };
    Object.assign(access, { pool: { relay } });
  }
  const partCount = Math.ceil((crowd.length + 4) / 60);
  await alice.follow();
  // Another member may have created a competing root at the same moment, so each further poll fetches the newest part.
  expect([alice.community.rootEpoch, loaded]).toEqual([1n, (partCount + 1) * relays.length]);
  loaded = 0;
  for (let poll = 0; poll < 4; poll++) await alice.follow();
  expect(loaded).toBeLessThanOrEqual(4 * relays.length);

  // Parts that arrive through the live subscription aren't fetched again.
  loaded = 0;
  const address = deriveBaseRekeyPseudonymKey(community.root, community.id, 1n);
  const parts = relays[1]!.events.filter(({ pubkey }) => pubkey === address.pk);
  const plane = {
    plane: 'rekey',
    groups: [address],
    relays: community.relays,
    communityIdHex: community.idHex,
    refounded: false,
  } as const;
  await takePlaneWraps(plane, parts.slice(1));
  await bob.follow();
  await takePlaneWraps(plane, parts);
  expect([bob.community.rootEpoch, loaded]).toEqual([0n, 0]);
  await bob.follow();
  expect([bob.community.rootEpoch, loaded]).toEqual([1n, relays.length]);
});

test('a returning member finds the owner’s new keys although reads under the old keys never end', async () => {
  const { community, deviceOf, members } = harbour;
  const [owner, alice] = [await deviceOf('owner'), await deviceOf('alice')];
  for (const device of [owner, alice]) await device.join();
  const lastState = await alice.state();
  await owner.refound({ keep: [members.alice.pubkey], exclude: [members.mod.pubkey] });

  const { pool } = alice.access;
  const { pk } = currentControlStreamKey(community);
  const relay: typeof pool.relay = (url) => {
    const client = pool.relay(url);
    const queryStrict: typeof client.queryStrict = (filters, options) =>
      filters.some(({ authors }) => authors?.includes(pk))
        ? new Promise(() => {})
        : client.queryStrict(filters, options);
    return { ...client, queryStrict };
  };
  Object.assign(alice.access, { pool: { relay } });
  expect([await alice.follow(lastState), alice.community.rootEpoch]).toEqual(['current', 1n]);
});
