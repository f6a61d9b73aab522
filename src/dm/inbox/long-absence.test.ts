import 'fake-indexeddb/auto';
import { afterEach, expect, test, vi } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { GIFT_WRAP_JITTER_SECS, GIFT_WRAP_KIND, SEAL_KIND } from '#src/core/nostr/kinds.ts';
import { startTestRelay } from '../../../test/network/relay.ts';
import { Person, withOwnId } from '../person.fixture.ts';
import type { LetterDevice } from './letter-device.fixture.ts';

const DAYS = 10;
const MESSAGES_A_DAY = 100;
const DAY_MS = 86_400_000;
const PAGE = 80;
/** More than a new device reads in one go. */
const JUNK = 600;

afterEach(() => void vi.useRealTimers());

test('devices that are closed for days, cut off and sent junk end with all messages', async () => {
  const random = seededRandom(56);
  const relays = [await startTestRelay({ maxEvents: PAGE }), await startTestRelay({ maxEvents: PAGE })];
  const urls = relays.map(({ url }) => url);
  const [ana, bo] = [new Person(urls), new Person(urls)];
  const [anas, bos, anasNew] = [await newDevice(ana, 0), await newDevice(bo, 1), await newDevice(ana, 2)];

  const startMs = Date.now() - DAYS * DAY_MS;
  vi.useFakeTimers({ toFake: ['Date'] });
  for (let day = 0; day < DAYS; day++) {
    for (let at = 0; at < MESSAGES_A_DAY; at++) {
      vi.setSystemTime(startMs + (day + at / MESSAGES_A_DAY) * DAY_MS);
      const [author, other] = random() < 0.5 ? [ana, bo] : [bo, ana];
      const [age, text] = [random(), `${day}, ${at}`];
      const copies = await Promise.all([ana, bo].map((reader) => letter(author, other, reader, text, age)));
      const reached = random() < 0.3 ? relays : [relays[Math.floor(random() * 2)]!];
      for (const relay of reached) relay.add(...copies);
      if (random() < 0.02) for (const relay of relays) relay.cut();
      for (const device of [anas, bos]) {
        if (random() > 0.006) continue;
        if (device.isOpen) await device.close();
        else device.open();
        await sleep(random() * 500);
      }
    }
  }
  const wrap = await letter(bo, ana, ana, 'junk', 0);
  const junk = Array.from({ length: JUNK }, (_, at) =>
    withOwnId({ ...wrap, content: 'junk', created_at: wrap.created_at - at }),
  );
  for (const relay of relays) relay.add(...junk);

  for (const device of [anas, bos]) if (device.isOpen) await device.close();
  for (const device of [anas, bos, anasNew]) device.open();
  const counts = () => Promise.all([anas.count(bo.pubkey), anasNew.count(bo.pubkey), bos.count(ana.pubkey)]);
  await expect
    .poll(counts, { interval: 1_000, timeout: 120_000 })
    .toEqual(Array.from({ length: 3 }, () => DAYS * MESSAGES_A_DAY));
  for (const device of [anas, bos, anasNew]) await device.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

/** With modules and databases of its own. */
async function newDevice({ inbox, secretKey }: Person, id: number): Promise<LetterDevice> {
  vi.resetModules();
  vi.doMock('#src/core/names/databases.ts', async (load) => ({
    ...(await load<object>()),
    KV_DATABASE: `${id}:kv`,
    KV_CHANGES_CHANNEL: `${id}:changes`,
    tenantDatabaseName: (tenant: string) => `${id}:t:${tenant}`,
  }));
  const { LetterDevice: Device } = await import('./letter-device.fixture.ts');
  return new Device(secretKey, inbox);
}

/** In the wraps of all messages: thousands of new keys, and signatures that nobody checks, would take most of the time. */
const wrapAuthor = new Person();

/** `age` is a share of the two days by which a wrap can be dated back. */
async function letter(author: Person, other: Person, reader: Person, text: string, age: number): Promise<NostrEvent> {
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

/** Numbers from 0 to 1, the same for the same seed. */
function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}
