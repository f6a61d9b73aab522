import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { startTestRelay, type TestRelay } from '../../../../../test/network/relay.ts';
import { SenderFixture } from '../../send/channel-sender.fixture.ts';
import { sendChannelMessage } from '../../send/send-channel-message.ts';
import { queryChannelPage } from '../../store/channel-queries.ts';
import { purgeDeletedChannels } from './purge-deleted-channels.ts';

let relay: TestRelay;
let fixture: SenderFixture;
beforeEach(async () => {
  relay = await startTestRelay();
  fixture = new SenderFixture([relay.url]);
  await fixture.open();
});
afterEach(async () => {
  await fixture.pool.close();
  await relay.close();
});

const wraps = () => relay.events.filter(({ kind }) => kind === STREAM_WRAP_KIND);

test('a deleted channel goes from the device at once, and from a relay as soon as that answers', async () => {
  const { channel, community, member, state } = fixture;
  await sendChannelMessage(fixture.sender(), { content: 'Mine' });
  await expect.poll(wraps).toHaveLength(1);
  const [id, record] = [...state.channels][0]!;
  const afterwards = { ...state, channels: new Map([[id, { ...record, deleted: true }]]) };
  const purge = async (standing: ControlState) => {
    const { pool } = fixture;
    const access = { pool, secrets: getLocalDb().kv, user: fixture.sender().user };
    await purgeDeletedChannels(access, community, standing, member.sk);
  };
  const kept = async () => (await queryChannelPage(community.idHex, channel.idHex, { limit: 9 })).length;

  await purge(state);
  expect([await kept(), wraps().length]).toEqual([1, 1]);
  relay.script({ closeRequests: 'error: busy' });
  await purge(afterwards);
  expect([await kept(), wraps().length]).toEqual([0, 1]);
  relay.script();
  await fixture.reload();
  await purge(afterwards);
  expect(wraps()).toEqual([]);
});
