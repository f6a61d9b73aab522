import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { RelayScript } from '../../../../test/network/relay.ts';
import { type KeyCommunity, openKeyCommunity } from './key-community.fixture.ts';

let harbour: KeyCommunity;
beforeEach(async () => {
  harbour = await openKeyCommunity();
});
afterEach(() => harbour.close());

test.each<[string, RelayScript]>([
  ['refuse the logins', { refuseLogins: 'error: busy' }],
  ['request logins late', { asksAfterMs: 500 }],
  ['request logins late and answer late', { asksAfterMs: 500, answerMs: 900 }],
])('a member finds the new keys after a visit during which all relays %s', { timeout: 60_000 }, async (_, script) => {
  const { deviceOf, members, relays } = harbour;
  for (const relay of relays) relay.script({ login: 'streams' });
  const [owner, alice] = [await deviceOf('owner'), await deviceOf('alice')];
  for (const device of [owner, alice]) await device.join();
  const lastState = await alice.state();
  await alice.follow(lastState);
  await owner.refound({ keep: [members.alice.pubkey], exclude: [members.eve.pubkey] });

  const visit = async () => {
    await alice.reload();
    for (const relay of relays) relay.cut();
    await alice.follow(lastState).catch(() => {}); // The relays don't say anything conclusive.
  };
  // The announcement is older than the overlap of two readings.
  const realNow = Date.now;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => realNow() + 590_000);
  onTestFinished(() => clock.mockRestore());
  for (const relay of relays) relay.script(script);
  await visit();
  for (const relay of relays) relay.script({ refuseLogins: undefined });
  await visit();
  await expect.poll(() => alice.follow(lastState).then(() => alice.community.rootEpoch), { timeout: 20_000 }).toBe(1n);
});

test('a member finds new keys that were announced soon after a visit with a clock that was two hours ahead', async () => {
  const { deviceOf, members } = harbour;
  const [owner, alice] = [await deviceOf('owner'), await deviceOf('alice')];
  for (const device of [owner, alice]) await device.join();
  const lastState = await alice.state();
  const realNow = Date.now;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => realNow() + 7_200_000);
  onTestFinished(() => clock.mockRestore());
  await alice.follow(lastState);
  clock.mockRestore();
  await owner.refound({ keep: [members.alice.pubkey], exclude: [members.eve.pubkey] });
  vi.spyOn(Date, 'now').mockImplementation(() => realNow() + 10_000_000);
  await alice.reload();
  await alice.follow(lastState);
  expect(alice.community.rootEpoch).toBe(1n);
});
