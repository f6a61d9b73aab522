import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import { relayWith } from '#src/core/relay/patient-relay.ts';
import { clearStreamAuthState, registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { AdminDevice, userOf } from '../../admin-device.fixture.ts';
import { sendDirectInvite } from '../send-direct-invite.ts';
import { loadReceivedInvites, readInvitesCursor } from './received-invites.ts';
import { fetchDirectInvites, keepDirectInvites } from './watch-direct-invites.ts';

const inbox = vi.hoisted(() => ({ relays: [] as readonly string[] }));
vi.mock('../inbox-relays.ts', async (original) => ({
  ...(await original<object>()),
  fetchOwnInboxRelays: async () => inbox.relays,
}));

test('an old invite is fetched although its relay first sent nothing, and then asked for a login', async () => {
  vi.stubGlobal('location', { origin: 'https://ostrel.example' });
  const device = await AdminDevice.open();
  onTestFinished(async () => {
    vi.unstubAllGlobals();
    clearStreamAuthState();
    await device.close();
  });
  await device.found();
  const friend = newMember();
  const user = userOf(friend);
  const [asking, other] = device.relays;
  setClockOffset(-9 * 86_400_000);
  await sendDirectInvite(device.access(), { recipientPubkey: friend.pubkey, label: 'old' });
  resetClockOffset();
  const known = new Set(asking.events);
  await sendDirectInvite(device.access(), { recipientPubkey: friend.pubkey, label: 'new' });
  other.add(...asking.events.filter((event) => !known.has(event)));
  asking.script({ login: 'streams', asksAfterMs: 600 });

  inbox.relays = device.urls;
  registerStreamAuthKeys([{ pk: friend.pubkey, sk: friend.sk }]);
  const prompt = { relay: (url: string) => relayWith(device.pool.relay(url), { turn: undefined }) };
  const fetch = () =>
    fetchDirectInvites({ pool: { ...prompt, query: async () => [] }, user }, (wraps) => keepDirectInvites(user, wraps));
  await fetch();
  expect(await loadReceivedInvites(friend.pubkey)).toHaveLength(1);
  await expect.poll(() => readInvitesCursor(friend.pubkey)).toBe(0);
  await fetch();
  expect(await loadReceivedInvites(friend.pubkey)).toHaveLength(2);
});
