import 'fake-indexeddb/auto';
import { afterEach, expect, test, vi } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { GIFT_WRAP_JITTER_SECS, GIFT_WRAP_KIND, SEAL_KIND } from '#src/core/nostr/kinds.ts';
import { startTestRelay } from '../../../test/network/relay.ts';
import { Person, withOwnId } from '../person.fixture.ts';
import type { InboxDevice } from './inbox-device.fixture.ts';

const DAYS = 10;
const MESSAGES_A_DAY = 100;
const DAY_MS = 86_400_000;
const PAUSE_MS = 20_000;
const PAGE = 80;
/** More than a new device reads in one run. */
const JUNK = 600;
/** Longer than the interval between the full scans of an open device. */
const PATIENCE_MS = 960_000;

afterEach(() => void vi.useRealTimers());

test('devices get all messages despite days offline, lost connections and invalid wraps', async () => {
  const random = seededRandom(56);
  const relays = [await startTestRelay({ maxEvents: PAGE }), await startTestRelay({ maxEvents: PAGE })];
  const urls = relays.map(({ url }) => url);
  const [ana, bo] = [new Person(urls), new Person(urls)];
  const [anas, bos, anasNew] = [await newDevice(ana, 0), await newDevice(bo, 1), await newDevice(ana, 2)];

  vi.useFakeTimers({ toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  const startMs = Date.now() - DAYS * DAY_MS;
  for (let day = 0; day < DAYS; day++) {
    // Open devices sleep overnight.
    vi.setSystemTime(startMs + day * DAY_MS);
    for (let at = 0; at < MESSAGES_A_DAY; at++) {
      const [author, other] = random() < 0.5 ? [ana, bo] : [bo, ana];
      const [age, text] = [random(), `${day}, ${at}`];
      const copies = await Promise.all([ana, bo].map((reader) => writeDm(author, other, reader, text, age)));
      const reached = random() < 0.3 ? relays : [relays[Math.floor(random() * 2)]!];
      for (const relay of reached) relay.add(...copies);
      for (const relay of relays) {
        relay.script({ silent: random() < 0.03 });
        if (random() < 0.02) relay.cut();
      }
      for (const device of [anas, bos]) {
        if (random() > 0.01) continue;
        if (device.isOpen) await device.close();
        else device.open();
      }
      // Sometimes the next event happens while a device is still reading.
      if (random() < 0.1) await takeTurns(random() * 100);
      else await pass(random() * PAUSE_MS);
    }
  }
  const wrap = await writeDm(bo, ana, ana, '', 0);
  const content = await wrapAuthor.signer.nip44!.encrypt(ana.pubkey, 'junk');
  const junk = Array.from({ length: JUNK }, (_, at) =>
    withOwnId({ ...wrap, content, created_at: wrap.created_at - at }),
  );
  for (const relay of relays) {
    relay.script();
    relay.add(...junk);
  }

  for (const device of [anas, bos, anasNew]) if (!device.isOpen) device.open();
  const counts = () => Promise.all([anas.count(bo.pubkey), anasNew.count(bo.pubkey), bos.count(ana.pubkey)]);
  const lack = async () => (await counts()).some((count) => count < DAYS * MESSAGES_A_DAY);
  for (let waitedMs = 0; waitedMs < PATIENCE_MS && (await lack()); waitedMs += PAUSE_MS) await pass(PAUSE_MS);
  expect(await counts()).toEqual(Array.from({ length: 3 }, () => DAYS * MESSAGES_A_DAY));
  for (const device of [anas, bos, anasNew]) await device.close();
  vi.useRealTimers();
  await Promise.all(relays.map((relay) => relay.close()));
});

const STEP_MS = 1_000;
/** Enough turns for a relay's answer to be stored. */
const TURNS = 20;

/** Time only advances here, so that the devices' time-outs don't depend on the machine's load. */
async function pass(ms: number): Promise<void> {
  for (let passedMs = 0; passedMs < ms; passedMs += STEP_MS) {
    await vi.advanceTimersByTimeAsync(STEP_MS);
    await takeTurns(TURNS);
  }
}

/** Lets sockets and databases make progress while the clock stands still. */
async function takeTurns(count: number): Promise<void> {
  for (let turn = 0; turn < count; turn++) await new Promise((resolve) => setImmediate(resolve));
}

/** Creates a device with separate modules and databases. */
async function newDevice({ inbox, secretKey }: Person, id: number): Promise<InboxDevice> {
  vi.resetModules();
  vi.doMock('#src/core/names/databases.ts', async (load) => ({
    ...(await load<object>()),
    KV_DATABASE: `${id}:kv`,
    KV_CHANGES_CHANNEL: `${id}:changes`,
    tenantDatabaseName: (tenant: string) => `${id}:t:${tenant}`,
  }));
  const { InboxDevice: Device } = await import('./inbox-device.fixture.ts');
  return new Device(secretKey, inbox);
}

/**
 * Signs the wraps of all messages. Thousands of new keys and unchecked signatures would take most of the test's time.
 */
const wrapAuthor = new Person();

/** `age` is the fraction of the two days by which a wrap can be backdated. */
async function writeDm(author: Person, other: Person, reader: Person, text: string, age: number): Promise<NostrEvent> {
  const seal = (from: Person, value: object) => from.signer.nip44!.encrypt(reader.pubkey, JSON.stringify(value));
  const content = await seal(author, author.rumor([other], { content: text }));
  return withOwnId({
    id: '',
    sig: '',
    kind: GIFT_WRAP_KIND,
    pubkey: wrapAuthor.pubkey,
    tags: [['p', reader.pubkey]],
    created_at: Math.floor(Date.now() / 1000 - age * GIFT_WRAP_JITTER_SECS),
    content: await seal(wrapAuthor, { kind: SEAL_KIND, pubkey: author.pubkey, tags: [], content }),
  });
}

/** Random numbers from 0 to 1 that are the same for the same seed. */
function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}
