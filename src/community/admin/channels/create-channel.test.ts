import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { hasActiveWriter } from '#src/community/protocol/writers/writer-log.ts';
import { type KeyCommunity, openKeyCommunity } from '#src/community/sync/rekey/key-community.fixture.ts';

let harbour: KeyCommunity;
beforeEach(async () => {
  harbour = await openKeyCommunity();
});
afterEach(() => harbour.close());

// A channel in a read-only category is created in three steps: its permissions, the channel itself, its writer key.
test.each([
  ['first step, there is no channel, and it can be created again', 1],
  ['second step, the next page creates the writer key', 2],
])('if the page closes after the %s', async (_, steps) => {
  const owner = await harbour.deviceOf('owner');
  // The device has its own modules.
  const { writeFolded } = await import('#src/core/store/fold-cache.ts');
  const { createCategory, setOverwrite } = await import('../roles/edits/ranked-edits.ts');
  const { createChannel } = await import('./create-channel.ts');
  const access = async () => {
    await writeFolded(foldStateKey(owner.community.idHex), await owner.state());
    return { ...owner.access, community: owner.community };
  };
  const scope = await createCategory(await access(), { name: 'Announcements' });
  const target = { kind: 'everyone' } as const;
  await setOverwrite(await access(), { scope, target, allow: 0n, deny: PERMISSIONS.SEND_MESSAGES });
  const news = { name: 'news', category: scope };
  /** For each channel, whether only its writers can write there. */
  const channels = async () => {
    const state = await owner.state();
    const created = [...state.channels.values()].filter(({ name }) => name === news.name);
    return created.map(({ channelIdHex }) => {
      const log = state.writers?.get(channelIdHex);
      return log !== undefined && hasActiveWriter(log);
    });
  };

  const page = await access();
  owner.actLimit = owner.actCount + steps * harbour.relays.length;
  await createChannel(page, news).catch(() => {});
  await owner.reload();
  expect(await channels()).toEqual(steps === 1 ? [] : [false]);
  if (steps === 1) await createChannel(await access(), news);
  await owner.runDuties();
  expect(await channels()).toEqual([true]);
});
