import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import { isNewerThanSynced, parseRelayListTags, relayListFromEvent, relayListTags } from './relay-list.ts';

const secretKey = generateSecretKey();
const listAt = (created_at: number, tags: string[][]) =>
  finalizeEvent({ kind: 10_002, created_at, tags, content: '' }, secretKey);

test('a relay list has each relay once, with its read and write markers, and at most 16 relays', () => {
  const tags = [
    ['r', 'one.example'],
    ['r', 'wss://two.example/', 'read'],
    ['r', 'two.example', 'write'],
    ['r', 'wss://three.example', 'write'],
    ['r', 'wss://four.example', 'inbox'],
    ['r', 'https://five.example'],
    ['r', ''],
    ['p', 'wss://six.example'],
  ];
  const entries = parseRelayListTags({ tags });
  expect(entries).toEqual([
    { url: 'wss://one.example', read: true, write: true },
    { url: 'wss://two.example', read: true, write: true },
    { url: 'wss://three.example', read: false, write: true },
  ]);
  expect(relayListTags([...entries, { url: 'wss://none.example', read: false, write: false }])).toEqual([
    ['r', 'wss://one.example'],
    ['r', 'wss://two.example'],
    ['r', 'wss://three.example', 'write'],
  ]);
  const many = Array.from({ length: 20 }, (_, i) => ['r', `wss://${i}.example`]);
  expect(parseRelayListTags({ tags: many })).toHaveLength(16);
});

test('relayListFromEvent accepts only a signed, non-empty list that is newer than the current one', () => {
  const tags = [['r', 'wss://one.example']];
  const [old, current] = [listAt(1, tags), listAt(2, tags)];
  expect(relayListFromEvent(current, old)?.relays).toHaveLength(1);
  expect(relayListFromEvent(old, current)).toBeUndefined();
  expect(relayListFromEvent(current, current)).toBeUndefined();
  expect(relayListFromEvent(listAt(3, []))).toBeUndefined();
  expect(relayListFromEvent({ ...listAt(3, tags), created_at: 4 })).toBeUndefined();
});

test.each([
  [{ id: 'b', created_at: 2 }, { updatedAt: 1, eventId: 'a' }, true],
  [{ id: 'b', created_at: 2 }, { updatedAt: 3, eventId: 'c' }, false],
  [{ id: 'b', created_at: 2 }, { updatedAt: 2 }, true],
  [{ id: 'b', created_at: 2 }, { updatedAt: 2, eventId: 'c' }, true],
  [{ id: 'b', created_at: 2 }, { updatedAt: 2, eventId: 'b' }, false],
])('isNewerThanSynced compares %o with %o', (event, version, isNewer) =>
  expect(isNewerThanSynced(event, version)).toBe(isNewer),
);
