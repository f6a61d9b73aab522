import 'fake-indexeddb/auto';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '../clock.ts';
import { setActivePubkey } from '../config/active-account.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { Pubkey } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { outboxKey, owedEventsPrefix } from '../names/kv-prefixes.ts';
import { deliveryLock } from '../names/locks.ts';
import { RelayAwayError, RelayRefusalError } from '../relay/relay-rejection-text.ts';
import { publishToRelays } from '../relay/several-relays.ts';
import { getLocalDb } from '../store/local-db.ts';
import { setNeededLoader } from '../waves.ts';
import { deliverToFirst } from './deliver-event.ts';
import { isDue } from './outbox-record.ts';
import {
  deleteOutboxRecord,
  enqueueOutbox,
  listOutbox,
  markOutboxAttemptFailed,
  signedCopyForRetry,
} from './outbox.ts';
import { sendOutbox, sendOutboxNow } from './send-outbox.ts';
import { withTabLock } from './tab-locks.ts';

const { kv } = getLocalDb();
const [A, B, C] = ['wss://a.example', 'wss://b.example', 'wss://c.example'];

const event = (fields: Partial<NostrEvent>): NostrEvent => ({
  id: 'e',
  pubkey: 'ana',
  kind: 10_002,
  created_at: 100,
  tags: [],
  content: '',
  sig: 'signed',
  ...fields,
});
/** The events in the outbox with their target relays. */
const waiting = async () => (await listOutbox()).map(({ id, relay, relays }) => [id, relay ?? relays ?? 'any']);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000 });
});
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  for (const { key } of await kv.list({ prefix: '' })) await kv.delete(key);
});

describe('enqueueOutbox keeps only the newest edition of a replaceable event', () => {
  const older = event({ id: 'old', created_at: 100 });
  const newer = event({ id: 'new', created_at: 101 });

  test('a newer edition inherits the pending relays of the older one', async () => {
    await enqueueOutbox(older, undefined, [A, B]);
    await enqueueOutbox(newer, undefined, [B, C]);
    expect(await waiting()).toEqual([['new', [B, C, A]]]);
  });

  test('an older edition that is queued late only adds its relays', async () => {
    await enqueueOutbox(newer, undefined, [A]);
    await enqueueOutbox(older, undefined, [A, `${B}/`]);
    expect(await waiting()).toEqual([['new', [A, B]]]);
  });

  test('without inheritPendingTargets, an older edition keeps its other relays or is rejected', async () => {
    const alone = { inheritPendingTargets: false };
    await enqueueOutbox(older, undefined, [B, C], alone);
    await enqueueOutbox(newer, undefined, [A, B], alone);
    expect(await waiting()).toEqual([
      ['new', [A, B]],
      ['old', [C]],
    ]);
    await expect(enqueueOutbox(event({ id: 'oldest', created_at: 99 }), undefined, [A], alone)).rejects.toMatchObject({
      name: 'PublishOutboxConflictError',
    });
  });

  test.each([
    ['an edition with a lower id replaces one of the same second', { id: 'b' }, { id: 'a' }, ['a']],
    ['an edition with a higher id does not replace one of the same second', { id: 'a' }, { id: 'b' }, ['a']],
    [
      'documents with different d tags are both kept',
      { id: 'a', kind: 30_078, tags: [['d', 'a']] },
      { id: 'b', kind: 30_078 },
      ['a', 'b'],
    ],
    ['editions of different authors are both kept', { id: 'a', pubkey: 'ben' }, { id: 'b' }, ['a', 'b']],
    ['notes are not replaceable, so both are kept', { id: 'a', kind: 1 }, { id: 'b', kind: 1 }, ['a', 'b']],
  ])('%s', async (_, first, second, expected) => {
    await enqueueOutbox(event(first));
    await enqueueOutbox(event(second));
    expect((await listOutbox()).map(({ id }) => id)).toEqual(expected);
  });

  test('an edition for one relay and one for any relay do not replace each other', async () => {
    await enqueueOutbox(older, A);
    await enqueueOutbox(newer);
    expect(await waiting()).toEqual([
      ['new', 'any'],
      ['old', A],
    ]);
  });
});

test('enqueueOutbox merges the relays of repeated calls for the same event', async () => {
  await enqueueOutbox(event({}), A);
  await enqueueOutbox(event({}), undefined, [B]);
  await enqueueOutbox(event({}), undefined, [C, B]);
  expect(await waiting()).toEqual([['e', [A, B, C]]]);
});

test('a deletion removes the events that it names, unless they are newer or by somebody else', async () => {
  const theme = { kind: 36_767, tags: [['d', 'sunset']] };
  await enqueueOutbox(event({ ...theme, id: 'theme' }));
  await enqueueOutbox(event({ ...theme, id: 'newer', created_at: 300 }), A);
  await enqueueOutbox(event({ id: 'note', kind: 1 }));
  await enqueueOutbox(event({ id: 'his', kind: 1, pubkey: 'ben' }));
  const tags = [['a', '36767:ana:sunset'], ...['note', 'his'].map((id) => ['e', id])];
  await enqueueOutbox(event({ id: 'deletion', kind: 5, created_at: 200, tags }));
  expect((await waiting()).map(([id]) => id)).toEqual(['deletion', 'his', 'newer']);
});

test('each failed attempt doubles the retry delay, up to 256 seconds', async () => {
  await enqueueOutbox(event({}));
  const pausesSecs: number[] = [];
  for (let failures = 0; failures < 10; failures++) {
    await markOutboxAttemptFailed('e', new Error('blocked: not you'));
    const [record] = await listOutbox();
    pausesSecs.push((record!.nextAttemptAt! - Date.now()) / 1000);
  }
  expect(pausesSecs).toEqual([2, 4, 8, 16, 32, 64, 128, 256, 256, 256]);
  expect(await listOutbox()).toMatchObject([{ attempts: 10, lastError: 'blocked: not you' }]);
});

test.each([
  ['true without a next attempt', undefined, 600_000, true],
  ['true once the retry delay is over', 1_000_000, 600_000, true],
  ['false during the retry delay', 1_000_001, 600_000, false],
  ['true during the retry delay if the page was opened after the last attempt', 1_000_001, 10_000, true],
  ['true for a delay above the maximum, from a clock that ran ahead', 1_300_000, 600_000, true],
])('isDue is %s', (_, nextAttemptAt, openForMs, expected) => {
  vi.spyOn(performance, 'now').mockReturnValue(openForMs);
  const record = { id: 'e', event: event({}), enqueuedAt: 0, attempts: 8, nextAttemptAt };
  expect(isDue(record, 1_000_000)).toBe(expected);
});

test('an expired record is deleted, unless its event is queued again', async () => {
  const soon = { expiresAt: Date.now() + 1_000 };
  await enqueueOutbox(event({ id: 'a', kind: 1 }), undefined, undefined, soon);
  await enqueueOutbox(event({ id: 'b', kind: 1 }), undefined, undefined, soon);
  vi.setSystemTime(Date.now() + 1_000);
  const listing = listOutbox();
  await enqueueOutbox(event({ id: 'b', kind: 1 }));
  expect(await listing).toEqual([]);
  await vi.waitFor(async () => expect(await kv.get(outboxKey('a'))).toBeUndefined());
  expect(await waiting()).toEqual([['b', 'any']]);
});

test.each([
  ['a single relay together with a relay set', [A, [B]], 'Specify either one relay or an explicit relay set'],
  ['a relay set without a valid relay', [undefined, ['https://no-relay.example']], 'without a relay destination'],
] as const)('enqueueOutbox rejects %s', async (_, [relay, relays], message) => {
  await expect(enqueueOutbox(event({}), relay, relays)).rejects.toThrow(message);
});

test('enqueueOutbox rejects if the store loses the write, and later writes succeed', async () => {
  vi.spyOn(kv, 'set').mockResolvedValueOnce();
  const lost = enqueueOutbox(event({ id: 'lost', kind: 1 }));
  const kept = enqueueOutbox(event({ id: 'kept', kind: 1 }));
  await expect(lost).rejects.toThrow('Publish outbox write could not be verified');
  await kept;
  expect(await waiting()).toEqual([['kept', 'any']]);
});

test('unsigned events under the outbox prefix are neither listed nor deleted', async () => {
  const unsigned = { id: 'x', event: event({ sig: '' }), enqueuedAt: 1, attempts: 0 };
  await kv.set(outboxKey('x'), unsigned);
  await enqueueOutbox(event({ sig: '' }));
  expect(await listOutbox()).toEqual([]);
  expect(await kv.get(outboxKey('x'))).toEqual(unsigned);
});

test('events wait in the outbox while another account is active', async () => {
  const [ana, ben] = ['a'.repeat(64), 'b'.repeat(64)] as [Pubkey, Pubkey];
  setActivePubkey(ana);
  await enqueueOutbox(event({ id: 'hers', pubkey: ana }), A);
  setActivePubkey(ben);
  await enqueueOutbox(event({ id: 'his', pubkey: ben }), A);
  const sent: string[] = [];
  const relay = { event: async ({ id }: NostrEvent) => void sent.push(id) };
  const pool = { relay: () => relay } as unknown as RelayPool;
  const send = () => sendOutbox(pool, 1_000, new AbortController().signal);
  await send();
  // Another tab, with her account, is sending hers until this one has switched to her, but not yet reloaded.
  let release = () => {};
  const sending = withTabLock(deliveryLock('hers'), () => new Promise<void>((resolve) => (release = resolve)));
  const leaving = sendOutboxNow(pool, 100);
  await sleep(50);
  setActivePubkey(ana);
  release();
  await Promise.all([sending, leaving]);
  expect(sent).toEqual(['his']);
  await send();
  expect(sent).toEqual(['his', 'hers']);
  setActivePubkey(null);
});

test('events for a relay that never answers hold up no new ones', async () => {
  const old = Array.from({ length: 8 }, (_, index) => `old ${index}`);
  for (const id of old) {
    await enqueueOutbox(event({ id, kind: 1 }), A);
    await markOutboxAttemptFailed(id, new Error('silent'));
  }
  vi.setSystemTime(Date.now() + 60_000);
  await enqueueOutbox(event({ id: 'new', kind: 1 }), B);
  const sent: string[] = [];
  const relay = (url: string) => ({
    event: ({ id }: NostrEvent) => (url === A ? new Promise<void>(() => {}) : Promise.resolve(void sent.push(id))),
  });
  void sendOutbox({ relay } as unknown as RelayPool, 1_000, new AbortController().signal);
  await vi.waitFor(() => expect(sent).toEqual(['new']));
});

test('records of older versions go to the account that signed them, or else to the active one', async () => {
  const [ana, ben, gone] = ['a', 'b', 'c'].map((key) => key.repeat(64)) as [Pubkey, Pubkey, Pubkey];
  for (const pubkey of [ana, ben, gone]) await enqueueOutbox(event({ id: pubkey, pubkey }), A);
  setActivePubkey(ana);
  await enqueueOutbox(event({ id: 'new', pubkey: 'new' }), A);
  const sent: string[] = [];
  const relay = { event: async ({ pubkey }: NostrEvent) => void sent.push(pubkey) };
  const pool = { relay: () => relay } as unknown as RelayPool;
  const send = () => sendOutbox(pool, 1_000, new AbortController().signal, undefined, [ana, ben]);
  const fullDisk = vi.spyOn(kv, 'set').mockRejectedValue(new Error('disk full'));
  await send();
  expect(sent).toEqual(['new']);
  fullDisk.mockRestore();
  await send();
  expect(sent).toEqual(['new', ana, gone]);
  expect(await listOutbox()).toMatchObject([{ account: ben }]);
  setActivePubkey(null);
});

test('what older versions kept for relays that lack an event becomes owed events', async () => {
  setActivePubkey('ana' as Pubkey);
  await enqueueOutbox(event({}), undefined, [A, B]);
  await kv.update(outboxKey('e'), (record) => ({ ...(record as object), account: undefined, isTaken: true }));
  await sendOutbox({} as RelayPool, 1_000, new AbortController().signal);
  expect(await listOutbox()).toEqual([]);
  const owed = (await kv.list({ prefix: owedEventsPrefix('ana') })).map(({ value }) => value);
  expect(owed).toMatchObject([A, B].map((relay) => ({ event: { id: 'e' }, relay, isForeign: false })));
  setActivePubkey(null);
});

describe('an event that no relay has accepted', () => {
  beforeEach(() => setActivePubkey('ana' as Pubkey));
  afterEach(() => setActivePubkey(null));
  const away = new RelayAwayError('away');
  const refuse = (reason: string) => new RelayRefusalError(reason);
  const blocked = refuse('blocked: not you');
  const members = refuse('restricted: members only');
  const replaced = refuse('replaced: newer');
  /** Sends the outbox now, after half of the days, and after all of them. */
  const sendFor = async (days: number, errors: readonly Error[]) => {
    const relays = new Map([A, B].map((url, at) => [url, { event: () => Promise.reject(errors[at]!) }]));
    const pool = {
      relays,
      relay: (url: string) => relays.get(url),
      event: (each: NostrEvent) => publishToRelays([], each),
    } as unknown as RelayPool;
    const report = vi.fn<(message: string) => void>();
    for (const day of [0, days / 2, days]) {
      vi.setSystemTime(1_000_000 + day * 86_400_000);
      expect(report).not.toHaveBeenCalled();
      await sendOutbox(pool, 1_000, new AbortController().signal, report);
    }
    return report.mock.calls.flat();
  };

  test.each<[string, number, readonly Error[], { reported?: string; isKept?: boolean }]>([
    [
      'is dropped and reported after 4 days if both refuse it',
      4,
      [blocked, refuse('pow: 20')],
      { reported: 'not you' },
    ],
    ['stays for 4 days if one is away', 4, [blocked, away], { isKept: true }],
    ['is dropped and reported after 31 days if one is gone', 31, [blocked, away], { reported: 'not you' }],
    ['stays for 4 days if one gives no clear reason', 4, [blocked, refuse('no')], { isKept: true }],
    ['is dropped and reported after 31 days without a clear reason', 31, [refuse('no'), members], { reported: 'no' }],
    ['stays for 4 days if the account may still be admitted', 4, [members, members], { isKept: true }],
    ['stays if one is only busy', 31, [blocked, refuse('error: busy')], { isKept: true }],
    ['stays if they do not answer', 31, [away, away], { isKept: true }],
    ['is dropped if they have a newer one', 4, [replaced, replaced], {}],
  ])('%s', async (_, days, errors, { isKept = false, reported }) => {
    await enqueueOutbox(event({}), undefined, [A, B]);
    expect((await sendFor(days, errors)).join()).toMatch(reported ?? /^$/);
    expect(await listOutbox()).toHaveLength(isKept ? 1 : 0);
  });

  test('stays if the account has no relay at the moment', async () => {
    await enqueueOutbox(event({}));
    expect(await sendFor(31, [])).toEqual([]);
    expect(await listOutbox()).toHaveLength(1);
  });

  test('is reported together with others that are dropped at the same time', async () => {
    for (const id of ['a', 'b', 'c']) await enqueueOutbox(event({ id, kind: 1 }), undefined, [A, B]);
    expect(await sendFor(4, [blocked, blocked])).toHaveLength(1);
    expect(await listOutbox()).toEqual([]);
  });
});

test('new events are stored although the code that passes on others is still loading', async () => {
  onTestFinished(() => setNeededLoader((load) => load()));
  setNeededLoader(() => new Promise(() => {}));
  const sent = vi.fn<() => Promise<void>>().mockResolvedValue();
  const pool = { relay: () => ({ event: sent }), writeRelays: [A] } as unknown as RelayPool;
  await enqueueOutbox(event({ id: 'taken', kind: 1 }));
  void deliverToFirst(pool, event({ id: 'taken', kind: 1 }), {}, 1_000);
  await vi.waitFor(() => expect(sent).toHaveBeenCalled());
  await sleep(50);
  await enqueueOutbox(event({ id: 'deletion', kind: 5, tags: [['e', 'other']] }));
  await enqueueOutbox(event({ id: 'new', kind: 1 }));
  expect((await listOutbox()).map(({ id }) => id).toSorted()).toEqual(['deletion', 'new', 'taken']);
});

test('signedCopyForRetry restores a missing signature from the outbox, and rejects without one', async () => {
  const { sig, ...rumor } = event({});
  await expect(signedCopyForRetry(rumor)).rejects.toThrow('its signature was not kept');
  await enqueueOutbox(event({}));
  expect(await signedCopyForRetry(rumor)).toMatchObject({ id: 'e', sig });
  await deleteOutboxRecord('e');
  expect(await signedCopyForRetry(event({}))).toEqual(event({}));
});
