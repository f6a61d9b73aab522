import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type KeyCommunity, openKeyCommunity } from './key-community.fixture.ts';

let harbour: KeyCommunity;
beforeEach(async () => {
  harbour = await openKeyCommunity();
});
afterEach(() => harbour.close());

test('who got the key of an earlier try loses it when it is their turn to go', async () => {
  const { backRoom, deviceOf, members } = harbour;
  const [mod, alice, eve] = [await deviceOf('mod'), await deviceOf('alice'), await deviceOf('eve')];
  const cut = (removed: keyof typeof members, keep: readonly (keyof typeof members)[]) =>
    mod.rekeyChannel({
      channelIdHex: backRoom,
      keepRecipients: keep.map((name) => members[name].pubkey),
      removedTargets: [members[removed].pubkey],
    });
  // The announcement reaches the relays, and the device is gone before its own list has the key.
  mod.actLimit = mod.actCount + 3;
  await cut('bob', ['owner', 'alice', 'eve']);
  await mod.reload();
  await cut('eve', ['owner', 'alice']);

  await mod.say(backRoom, 'without eve');
  await alice.follow();
  await eve.follow();
  expect(await alice.read(backRoom)).toEqual(['without eve']);
  expect(await eve.read(backRoom)).toEqual([]);
  expect(mod.community.privateChannels[0]?.epoch).toBe(2n);
});

test('two who replace a key at once end with the same one', async () => {
  const { backRoom, deviceOf, members } = harbour;
  const [mod, owner, alice] = [await deviceOf('mod'), await deviceOf('owner'), await deviceOf('alice')];
  const request = {
    channelIdHex: backRoom,
    keepRecipients: [members.owner, members.mod, members.alice].map(({ pubkey }) => pubkey),
    removedTargets: [members.eve.pubkey],
  };
  await Promise.all([mod.rekeyChannel(request), owner.rekeyChannel(request)]);
  for (const device of [mod, owner, alice]) await device.follow();
  const keys = [mod, owner, alice].map(({ community }) => community.privateChannels[0]?.key.join());
  expect(new Set(keys).size).toBe(1);
  await owner.say(backRoom, 'one key');
  expect(await alice.read(backRoom)).toEqual(['one key']);
});
