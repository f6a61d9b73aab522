import 'fake-indexeddb/auto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { deviceSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { HOUR } from '#src/core/time-format.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { ChannelFixture, type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { startTestRelay, type TestRelay } from '../../../../../test/network/relay.ts';
import { mergePulseRecords } from './merge-records.ts';
import { pulseWriteKey } from './pulse-record.ts';
import { readPulseRecords } from './read-records.ts';
import { startPulseRecorder } from './start-pulse-recorder.ts';

const MINUTES_MS = 60_000;
const [ana, ben] = [newMember(), newMember()];
const members = new Set<Pubkey>([ana.pubkey, ben.pubkey]);
const room = { ...new ChannelFixture().channel(), view: 'voice' } as unknown as CommunityChannel;

let relays: readonly TestRelay[];
let pool: RoutedRelayPool;
beforeAll(async () => {
  relays = await Promise.all([startTestRelay(), startTestRelay({ login: 'streams' })]);
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
});
afterAll(async () => {
  await pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

test('records of two members contain their time online and in voice, but not their keys', async () => {
  const { community } = freshCommunity(
    'Harbour',
    ana.pubkey,
    relays.map(({ url }) => url),
  );
  const hour = deviceSeconds() - (deviceSeconds() % HOUR) - 24 * HOUR;
  const store = getEventStore();
  vi.useFakeTimers({ toFake: ['Date', 'performance', 'setInterval', 'clearInterval'], now: (hour + 600) * 1000 });
  const open = ({ pubkey, sk }: FixtureMember) =>
    startPulseRecorder({
      access: { community, pool, store, user: { method: 'nsec', pubkey, signer: new SecretKeySigner(sk) } },
      rooms: [room],
      takeSample: () => ({ healthy: true, online: members, rooms: new Map([[room.idHex, members]]), members: 2 }),
      members: () => members,
    });
  const pages = [open(ana), open(ben)];
  await vi.advanceTimersByTimeAsync(10 * MINUTES_MS);
  for (const close of pages) close();
  vi.useRealTimers();
  await vi.waitFor(() => expect(relays.map(({ events }) => events.length)).toEqual([2, 2]), { timeout: 20_000 });

  const { failures, records } = await readPulseRecords({ community, pool, store }, 'hour', {
    since: hour,
    until: hour + 2 * HOUR,
  });
  expect(failures).toBe(0);
  // In the first 40 seconds, it is unknown who is in a call.
  const seen = 10 * 60 - 40;
  expect(mergePulseRecords(records, members, new Set([room.idHex])).get(hour)).toEqual({
    start: hour,
    online: { observed: seen, personSeconds: 2 * seen, peak: 2 },
    voice: { observed: seen, personSeconds: 2 * seen, sharedSeconds: 2 * seen, peak: 2, rooms: 1 },
    members: 2,
    observers: 2,
  });
  const said = relays[0]!.events.map((wrap) => openStreamRumor(wrap, pulseWriteKey(community, 'hour')).content);
  for (const text of said) {
    expect(text).toContain(room.idHex);
    for (const pubkey of members) expect(text).not.toContain(pubkey);
  }
});
