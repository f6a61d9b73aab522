import 'fake-indexeddb/auto';
import { unwrapEvent, wrapEvent } from 'nostr-tools/nip59';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { openDm } from '../inbox/opening/open-dm.ts';
import { Person } from '../person.fixture.ts';
import { editDm17Message } from './edit-message.ts';
import { ephemeralWrap, giftWrapSeal, sealRumor } from './gift-wrap.ts';
import known from './known-message.json' with { type: 'json' };
import { openGiftWrap } from './open-gift-wrap.ts';
import type { OpenResult, Wrap } from './read-message.ts';
import { buildDmRumor, dm17PeersOf, dm17RowOf } from './rumor.ts';

const NOW = 1_800_000_000;
const [ana, bo, cy] = [new Person(), new Person(), new Person()];

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: NOW * 1000 });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Decrypts with both implementations, which must agree. */
async function open(wrap: Wrap, reader: Person): Promise<OpenResult> {
  const { pubkey: self, secretKey } = reader;
  const result = openDm(wrap, { self, secretKey, nowSecs: NOW });
  expect(await openGiftWrap(wrap, reader.signer, self)).toMatchObject('refused' in result ? {} : result);
  return result;
}

test('messages are exchanged with another implementation in both directions', async () => {
  const reader = new Person([], new Uint8Array(32).fill(2));
  expect(await open(known.wrap, reader)).toMatchObject({ row: { rumorId: known.rumorId, content: 'Olá! 🐙' } });

  const theirs = wrapEvent({ kind: 14, content: 'hi', tags: [['p', bo.pubkey]] }, ana.secretKey, bo.pubkey);
  expect(await open(theirs, bo)).toMatchObject({ row: { author: ana.pubkey, content: 'hi', peers: [ana.pubkey] } });

  const rumor = ana.rumor([bo], { tags: [['subject', 'x']] });
  expect(unwrapEvent(await ana.dm(bo, rumor), bo.secretKey)).toEqual(rumor);
});

test('buildDmRumor computes the id from the content', () => {
  // The example of NIP-59.
  const pubkey = '611df01bfcf85c26ae65453b772d8f1dfd25c264621c0277e1fc1518686faef9';
  const content = 'Are you going to the party tonight?';
  const { id } = buildDmRumor({ kind: 1, content, tags: [], createdAt: 1_691_518_405, pubkey });
  expect(id).toBe('9dd003c6d3b73b74a85a9ab099469ce251653a7af76f523671ab828acd2a0ef9');
});

test('seal and wrap get separate random dates, and only the necessary tags', async () => {
  const rumor = ana.rumor([bo], { tags: [['expiration', String(NOW + 60.5)]] });
  const random = vi.spyOn(Math, 'random');
  random.mockReturnValueOnce(0).mockReturnValueOnce(0.999_999);
  const seal = await sealRumor(rumor, bo.pubkey, ana.signer);
  const wrap = await giftWrapSeal(seal, bo.pubkey, { firstContact: true });
  const expiration = ['expiration', String(NOW + 60)];
  expect(seal).toMatchObject({ kind: 13, pubkey: ana.pubkey, created_at: NOW, tags: [expiration] });
  expect(wrap).toMatchObject({
    kind: 1059,
    created_at: NOW - 172_799,
    tags: [['p', bo.pubkey], ['k', '14'], expiration],
  });
  expect(wrap.pubkey).not.toBe((await giftWrapSeal(seal, bo.pubkey)).pubkey);
  expect(await ephemeralWrap(seal, bo.pubkey)).toMatchObject({
    kind: 21_059,
    created_at: NOW,
    tags: [['p', bo.pubkey]],
  });
});

test('sealRumor accepts the longest text that can be encrypted, and rejects a longer one', async () => {
  const spare = 65_535 - JSON.stringify(ana.rumor([bo], { content: '' })).length;
  const withText = (length: number) =>
    sealRumor(ana.rumor([bo], { content: 'x'.repeat(length) }), bo.pubkey, ana.signer);
  await expect(withText(spare)).resolves.toBeDefined();
  await expect(withText(spare + 1)).rejects.toThrow('Message is too large to encrypt.');
});

const sealWith = async (rumor: object, changes: Partial<NostrEvent> = {}): Promise<Wrap> => {
  const content = await ana.signer.nip44!.encrypt(bo.pubkey, JSON.stringify(rumor));
  const seal = await ana.signer.signEvent({ kind: 13, content, tags: [], created_at: NOW });
  return giftWrapSeal({ ...seal, ...changes }, bo.pubkey);
};
const good = ana.rumor([bo], { createdAt: NOW });
const redated = (createdAt: number): Rumor => ana.rumor([bo], { createdAt });

test.each<[string, () => Promise<Wrap>, string]>([
  ['opens a valid message', () => sealWith(good), 'row'],
  ['opens a message without an id', () => sealWith({ ...good, id: undefined }), 'row'],
  ['refuses a message with the id of another one', () => sealWith({ ...good, id: 'a'.repeat(64) }), 'refused'],
  ['refuses a message whose author did not sign the seal', () => sealWith(cy.rumor([bo])), 'refused'],
  ['refuses a seal of another kind', () => sealWith(good, { kind: 14 }), 'refused'],
  ['refuses malformed tags', () => sealWith({ ...good, tags: [['p', 5]] }), 'refused'],
  ['refuses content that is no event', () => sealWith([]), 'refused'],
  ['refuses a message to another user', () => ana.dm(cy, good), 'refused'],
  ['refuses an expired wrap', async () => ({ ...(await sealWith(good)), tags: [['expiration', `${NOW}`]] }), 'refused'],
  [
    'opens a wrap that expires in a second',
    async () => ({ ...(await sealWith(good)), tags: [['expiration', `${NOW + 1}`]] }),
    'row',
  ],
  ['opens a message that is dated an hour ahead', () => sealWith(redated(NOW + 3_600)), 'row'],
  ['defers a message that is dated further ahead', () => sealWith(redated(NOW + 3_601)), 'early'],
])('openDm %s', async (_, write, outcome) => {
  expect(Object.keys(await open(await write(), bo))).toEqual([outcome]);
});

test('openGiftWrap reports an unresponsive signer, and does not refuse the message', async () => {
  const nip44 = { encrypt: async () => '', decrypt: () => Promise.reject(new Error('timed out')) };
  expect(await openGiftWrap(await ana.dm(bo, good), { ...bo.signer, nip44 } as never, bo.pubkey)).toHaveProperty(
    'unavailable',
  );
});

const keyOf = (...people: readonly Person[]) =>
  people
    .map(({ pubkey }) => pubkey)
    .toSorted()
    .join();

test.each([
  ['the other members for a message from one of them', () => ana.rumor([bo, cy]), keyOf(ana, cy)],
  ['the other members for a message from the account', () => bo.rumor([ana, cy]), keyOf(ana, cy)],
  ['the account itself for a note to self', () => bo.rumor([bo]), keyOf(bo)],
  ['undefined for a message without recipients', () => bo.rumor([]), undefined],
])('dmPeerKeyOf returns %s', (_, write, key) => expect(dm17PeersOf(write(), bo.pubkey)?.join()).toBe(key));

test('an edit keeps the date of the message, and only chat messages can be edited', () => {
  const tags = [
    ['edited', '5'],
    ['expiration', `${NOW + 9}`],
  ];
  const emojis = [{ shortcode: 'boat', url: 'https://emoji.example/boat' }];
  const row = dm17RowOf(ana.rumor([bo], { createdAt: NOW - 50, tags }), ana.pubkey)!;
  const { deletion, replacement } = editDm17Message(row, [bo.pubkey], 'better :boat:', emojis, NOW + 0.5);
  expect(replacement).toMatchObject({
    content: 'better :boat:',
    created_at: NOW - 50,
    tags: [
      ['p', bo.pubkey],
      ['expiration', `${NOW + 9}`],
      ['emoji', 'boat', 'https://emoji.example/boat'],
      ['edited', `${NOW}`],
    ],
  });
  expect(deletion).toMatchObject({
    kind: 5,
    created_at: NOW,
    tags: [
      ['p', bo.pubkey],
      ['e', row.rumorId],
      ['k', '14'],
    ],
  });
  expect(() => editDm17Message({ ...row, kind: 15 }, [bo.pubkey], 'x')).toThrow('Only NIP-17 chat messages');
});
