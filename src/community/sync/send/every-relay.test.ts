// Whatever a relay misses while it is in trouble, it gets later. So each relay alone can replace the others.
import 'fake-indexeddb/auto';
import { setTimeout as realSleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { owedEventsPrefix } from '#src/core/names/kv-prefixes.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { startOutboxRetry } from '#src/core/publish/outbox-retry.ts';
import { registerDeletionCheck } from '#src/core/publish/owed-events.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { startTestRelay, type RelayScript, type TestRelay } from '../../../../test/network/relay.ts';
import { seededRandom } from '../../../../test/storm/seeded-random.ts';
import { openChatBatch } from '../opening/open-chat-batch.ts';
import { sendKeyRumor } from '../rekey/send-key-rumor.ts';
import { assembleChatRows } from '../rows/assemble-chat-rows.ts';
import { SenderFixture } from './channel-sender.fixture.ts';
import { deleteChannelMessage } from './delete-channel-message.ts';
import { wasMessageDeleted } from './owed-channel-messages.ts';
import { sendChannelMessage } from './send-channel-message.ts';

/** More seeds take longer: `EVERY_RELAY_SEEDS=50 npx vitest run …`. */
const SEEDS = Array.from({ length: Number(process.env['EVERY_RELAY_SEEDS'] ?? 1) }, (_, index) => 8 + index);
const STEP_MS = 1_000;
const ACTIONS_PER_FAULT = 8;

const FAULTS: readonly RelayScript[] = [
  { down: true },
  { silent: true },
  { delayMs: 50 },
  { refuseEvents: 'error: busy' },
  { pace: { events: 10, ms: 60_000 } },
];

let relays: [TestRelay, TestRelay];
let fixture: SenderFixture;
let services: readonly Release[];

beforeEach(async () => {
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'],
    shouldAdvanceTime: true,
  });
  const timeout = AbortSignal.timeout.bind(AbortSignal);
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms / 20));
  relays = [await startTestRelay(), await startTestRelay()];
  fixture = new SenderFixture(relays.map(({ url }) => url));
  await fixture.open();
  setActivePubkey(fixture.member.pubkey);
  services = [
    fixture.recover(),
    registerDeletionCheck('channel', wasMessageDeleted),
    startOutboxRetry(fixture.pool, 8_000),
  ];
});
afterEach(async () => {
  for (const stop of services) stop();
  await fixture.reload();
  await fixture.pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
  vi.restoreAllMocks();
  vi.useRealTimers();
});

async function pass(seconds: number): Promise<void> {
  for (let second = 0; second < seconds; second++) {
    await vi.advanceTimersByTimeAsync(STEP_MS);
    // The relays' sockets need real time.
    await realSleep(1);
  }
}

const rowsOn = ({ events }: TestRelay) => openChatBatch(events, fixture.channel, { remember: false });
/** What a new device shows that only has this relay. */
const shownFrom = async (relay: TestRelay) =>
  assembleChatRows(await rowsOn(relay), nowSeconds())
    .messages.map(({ content }) => content)
    .toSorted();
const owedCount = async () => (await getLocalDb().kv.list({ prefix: owedEventsPrefix(fixture.member.pubkey) })).length;

test.each(SEEDS)('each relay alone has everything an hour after the last fault (seed %i)', async (seed) => {
  const random = seededRandom(seed);
  const oneOf = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!;
  const texts = new Map<EventId, string>();
  const keys: string[] = [];
  let written = 0;

  const actions = [
    async function write() {
      const text = `message ${written++}`;
      const { rumorId } = await sendChannelMessage(fixture.sender(), { content: text, bypassRateLimit: true });
      texts.set(rumorId, text);
    },
    async function edit() {
      if (texts.size === 0) return;
      const target = oneOf([...texts.keys()]);
      const text = `edit ${written++}`;
      await sendChannelMessage(fixture.sender(), { content: text, kind: CHANNEL_EDIT_KIND, target });
      texts.set(target, text);
    },
    async function remove() {
      if (texts.size === 0) return;
      const target = oneOf([...texts.keys()]);
      texts.delete(target);
      await deleteChannelMessage(fixture.sender(), target);
    },
    /** Keys are sent like this. */
    async function sendKey() {
      const { channel, member, pool } = fixture;
      const text = `key ${written++}`;
      const tags = channelBindingTags(channel.idHex, channel.current.epoch);
      const content = { kind: CHAT_MESSAGE_KIND, content: text, tags, pubkey: member.pubkey, ms: nowMs() };
      const urls = relays.map(({ url }) => url);
      const rumor = buildStreamRumor(content);
      await sendKeyRumor(pool, urls, fixture.sender().user.signer, rumor, channel.current.group);
      keys.push(text);
    },
  ];

  for (const fault of FAULTS) {
    for (const relay of relays) {
      relay.script(fault);
      for (let index = 0; index < ACTIONS_PER_FAULT; index++) {
        const acting = oneOf([actions[0]!, ...actions])();
        await pass(3);
        await acting;
      }
      relay.script();
      await pass(20);
    }
  }
  for (let minute = 0; minute < 60 && (await owedCount()) > 0; minute++) await pass(60);

  const expected = [...texts.values(), ...keys].toSorted();
  expect(await Promise.all(relays.map(shownFrom))).toEqual([expected, expected]);
});
