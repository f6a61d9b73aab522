// Whatever a relay misses while it is in trouble, it gets later. So each relay alone can replace the others.
import 'fake-indexeddb/auto';
import { setTimeout as realSleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import type { Community } from '#src/community/protocol/types.ts';
import type { WritingDevice } from '#src/settings/sync/writing-device.fixture.ts';
import { startTestRelay, type RelayScript, type TestRelay } from '../../../../test/network/relay.ts';
import { seededRandom } from '../../../../test/storm/seeded-random.ts';
import { type FixtureMember, newMember } from '../channel.fixture.ts';

/** More seeds take longer: `EVERY_RELAY_SEEDS=50 npx vitest run …`. */
const SEEDS = Array.from({ length: Number(process.env['EVERY_RELAY_SEEDS'] ?? 1) }, (_, index) => 8 + index);
const ACTIONS_PER_FAULT = 3;

const DOWN: RelayScript = { down: true };
const FAULTS: readonly RelayScript[] = [
  DOWN,
  { silent: true },
  { delayMs: 50 },
  { refuseEvents: 'error: busy' },
  { pace: { events: 10, ms: 60_000 } },
];

let relays: [TestRelay, TestRelay];
const devices: WritingDevice[] = [];

beforeEach(async () => {
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'],
    shouldAdvanceTime: true,
  });
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const end = new AbortController();
    setTimeout(() => end.abort(new DOMException('Too slow', 'TimeoutError')), ms);
    return end.signal;
  });
  vi.spyOn(console, 'warn').mockReturnValue();
  relays = [await startTestRelay(), await startTestRelay()];
  vi.stubGlobal('ENV', { RELAYS: relays.map(({ url }) => url).join(), OSTREL_COMMUNITY_ID: '' });
  vi.stubGlobal('location', { origin: 'https://ostrel.example' });
  // Devices that run in one process must not share locks.
  vi.stubGlobal('navigator', { onLine: true });
  vi.stubGlobal('WebSocket', WebSocket);
});
afterEach(async () => {
  for (const device of devices.splice(0)) await device.close();
  await Promise.all(relays.map((relay) => relay.close()));
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

async function passMs(ms: number): Promise<void> {
  await vi.advanceTimersByTimeAsync(ms);
  // The relays' sockets need real time.
  await realSleep(1);
}

async function pass(seconds: number): Promise<void> {
  for (let second = 0; second < seconds; second++) await passMs(1_000);
}

/** Lets time pass until the work is done. */
async function during<Result>(work: Promise<Result>): Promise<Result> {
  let isDone = false;
  const end = () => void (isDone = true);
  work.then(end, end);
  // In small steps, so that no relay seems slow because this machine is.
  while (!isDone) await passMs(200);
  return work;
}

async function openDevice(
  name: string,
  member: FixtureMember,
  peer: FixtureMember,
  invite?: Community,
): Promise<WritingDevice> {
  startAs(`${member.pubkey} ${name}`);
  const { openWritingDevice } = await import('#src/settings/sync/writing-device.fixture.ts');
  await loadPageParts(true);
  const device = await during(openWritingDevice({ member, peer, relays: relays.map(({ url }) => url), invite }));
  devices.push(device);
  return device;
}

type Choose = <Item>(items: readonly Item[]) => Item;

/** Lets the user change something at random. `shown`: what must be visible in the end. */
function startWriting(device: WritingDevice, name: string, oneOf: Choose) {
  const shown = { channel: new Set<string>(), dm: new Set<string>(), follows: new Set<string>(), rail: '' };
  let written = 0;
  const newText = () => `${name} ${written++}`;
  const changeOne = (items: Set<string>, change: (item: string) => Promise<unknown>) => async () => {
    if (items.size === 0) return;
    const item = oneOf([...items]);
    await change(item);
    items.delete(item);
  };
  const writeIn = (place: 'channel' | 'dm') => {
    const texts = shown[place];
    const { edit, remove, write } = device[place];
    const send = async () => {
      const text = newText();
      await write(text);
      texts.add(text);
    };
    const replace = async (text: string) => {
      const next = newText();
      await edit(text, next);
      texts.add(next);
    };
    return [send, send, changeOne(texts, replace), changeOne(texts, remove)];
  };
  const follow = async () => {
    const person = String(written++).padStart(64, '0');
    await device.follow(person);
    shown.follows.add(person);
  };
  const arrangeRail = async () => {
    const key = newText();
    await device.arrangeRail([{ type: 'item', key }]);
    shown.rail = key;
  };
  const unfollow = changeOne(shown.follows, (person) => device.follow(person, false));
  const actions = [...writeIn('channel'), ...writeIn('dm'), follow, unfollow, arrangeRail];
  const changeLists = async () => {
    await follow();
    await arrangeRail();
  };
  return { shown, changeLists, act: () => oneOf(actions)() };
}

test.each(SEEDS)('each relay alone has everything an hour after the last fault (seed %i)', async (seed) => {
  const random = seededRandom(seed);
  const oneOf: Choose = (items) => items[Math.floor(random() * items.length)]!;
  const [ana, bo] = [newMember(), newMember()];
  const hers = await openDevice('phone', ana, bo);
  const invite = { ...hers.founded, privateChannels: [] };
  const his = await openDevice('phone', bo, ana, invite);
  const [anaWrites, boWrites] = [startWriting(hers, 'Ana', oneOf), startWriting(his, 'Bo', oneOf)];
  for (const device of [hers, his]) device.startSending();
  // The first settings need both relays.
  await during(Promise.all([anaWrites.changeLists(), boWrites.changeLists()]));

  const endFault = (relay: TestRelay) => {
    relay.script();
    for (const device of [hers, his]) device.endCooldown(relay.url);
  };
  const inTurn = FAULTS.flatMap((fault) => relays.map((relay) => ({ relay, fault, order: random() })));
  for (const { fault, relay } of inTurn.toSorted((a, b) => a.order - b.order)) {
    relay.script(fault);
    if (fault.down || fault.silent) await during(hers.changeChannelKey());
    else {
      // Needs an answer from most relays.
      await during(hers.changeRoot());
      for (const device of [his, hers]) await during(device.followKeys());
    }
    for (let index = 0; index < ACTIONS_PER_FAULT; index++) {
      await during(Promise.all([anaWrites.act(), boWrites.act()]));
    }
    endFault(relay);
    await pass(20);
  }
  // A later edition of a list would hide that a relay has missed one, so one relay misses the last editions.
  const late = oneOf(relays);
  late.script(DOWN);
  await during(Promise.all([anaWrites.changeLists(), boWrites.changeLists()]));
  endFault(late);
  for (let minute = 0; minute < 60 && ((await hers.isOwing()) || (await his.isOwing())); minute++) await pass(60);

  const textsIn = (place: 'channel' | 'dm') => [...anaWrites.shown[place], ...boWrites.shown[place]].toSorted();
  for (const [index, relay] of relays.entries()) {
    const lost = relays[1 - index]!;
    lost.script(DOWN);
    for (const [member, peer, keys, phone, { follows, rail }] of [
      [ana, bo, hers.founded, hers, anaWrites.shown],
      [bo, ana, invite, his, boWrites.shown],
    ] as const) {
      const device = await openDevice(`tablet ${index}`, member, peer, keys);
      expect(device.heldKeys()).toEqual(phone.heldKeys());
      expect(await during(device.read(relay.events))).toEqual({
        channel: textsIn('channel'),
        dm: textsIn('dm'),
        follows: [...follows].toSorted(),
        rail: [{ type: 'item', key: rail }],
      });
    }
    lost.script();
  }
});
