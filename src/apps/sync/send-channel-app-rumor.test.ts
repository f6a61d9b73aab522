import 'fake-indexeddb/auto';
import { afterEach, expect, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { SenderFixture } from '#src/community/sync/send/channel-sender.fixture.ts';
import { queryChannelAppState } from '#src/community/sync/store/app-queries.ts';
import { startTestRelay } from '../../../test/network/relay.ts';
import { sendChannelAppRumor } from './send-channel-app-rumor.ts';
import { stateTags, stateText } from './state-update.ts';

afterEach(() => void vi.useRealTimers());

test('app updates are stored with their tags, and expire with the messages of their channel', async () => {
  const relay = await startTestRelay();
  const fixture = new SenderFixture([relay.url]);
  await fixture.open();
  const { channel, community, state } = fixture;
  const metadata = { name: 'Harbour', relays: [], message_expiration: 3_600 };
  const sender = fixture.sender({ state: { ...state, metadata } });
  const read = () => queryChannelAppState(community.idHex, channel.idHex, 'chess');
  const startSecs = nowSeconds();
  for (let move = 0; move < 20; move++) {
    void sendChannelAppRumor(sender, stateText({ move }), stateTags('chess', { info: '', summary: `${move} moves` }));
  }
  await vi.waitFor(async () => expect(await read()).toHaveLength(20));
  const rows = (await read()).toSorted((a, b) => a.ms - b.ms);
  expect(rows.map(({ content }) => content)).toEqual(Array.from({ length: 20 }, (_, move) => `{"move":${move}}`));
  expect(rows[0]?.tags).toEqual([
    ['channel', channel.idHex],
    ['epoch', '0'],
    ['i', 'chess'],
    ['alt', 'Webxdc update'],
    ['summary', '0 moves'],
    ['expiration', String(rows[0]!.createdAt + 3_600)],
    ['ms', String(rows[0]!.ms % 1000)],
  ]);
  vi.useFakeTimers({ toFake: ['Date'], now: (startSecs + 3_700) * 1000 });
  expect(await read()).toEqual([]);
  vi.useRealTimers();
  await fixture.pool.close();
  await relay.close();
});
