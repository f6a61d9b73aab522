import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { AdminDevice, userOf } from '../admin-device.fixture.ts';
import { sendDirectInvite } from './send-direct-invite.ts';

const site = vi.hoisted(() => {
  Object.assign(globalThis, { ENV: { RELAYS: 'wss://present.example' } });
  return { communityId: '' };
});
vi.mock(import('#src/core/config/build-config.ts'), async (original) => ({
  ...(await original()),
  isConfiguredCommunity: (id) => id === site.communityId,
}));

test('an invite to the site’s community also goes to the site’s relays', async () => {
  const device = await AdminDevice.open();
  onTestFinished(() => device.close());
  await device.found();
  const friend = newMember();
  const list = { kind: 10_050, content: '', tags: [['relay', 'wss://former.example']], created_at: nowSeconds() };
  const signed = await userOf(friend).signer.signEvent(list);
  vi.spyOn(device.pool.relay('wss://former.example'), 'event').mockRejectedValue(new Error('gone'));
  vi.spyOn(device.pool, 'query').mockResolvedValue([signed]);
  const invite = () => sendDirectInvite(device.access(), { recipientPubkey: friend.pubkey });
  await expect(invite()).rejects.toThrow('No relay accepted the invite');
  site.communityId = device.community.idHex;
  await invite();
});
