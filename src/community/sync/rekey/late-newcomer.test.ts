import 'fake-indexeddb/auto';
import { expect, onTestFinished, test } from 'vitest';
import { openKeyCommunity } from './key-community.fixture.ts';

test('a newcomer with outdated keys waits for new ones, unless a member was excluded since', async () => {
  const harbour = await openKeyCommunity();
  onTestFinished(harbour.close);
  const { deviceOf, members } = harbour;
  const [mod, eve, late] = [await deviceOf('mod'), await deviceOf('eve'), await deviceOf('bob')];
  const first = mod.community;
  await eve.join();
  await mod.refound({});
  const second = mod.community;
  late.enter(first);
  expect(await late.follow()).toBe('stranded');

  await mod.ban(members.eve.pubkey);
  await mod.refound({ exclude: [members.eve.pubkey] });
  late.enter(second);
  expect(await late.follow()).toBe('dead-end');
});
