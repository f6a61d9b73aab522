import { expect, test } from 'vitest';
import type { NostrFilter } from '../contracts/events.ts';
import { filtersOf, shareMessage } from './share-message.ts';

const [ana, ben] = ['a'.repeat(64), 'b'.repeat(64)];
const dmFilter = { kinds: [1059], '#p': [ana] };

test.each<[string, boolean, NostrFilter, NostrFilter]>([
  ['other kinds', true, { kinds: [0], until: 9 }, { kinds: [1], '#e': [ana] }],
  ['other authors', true, { authors: [ana], until: 9 }, { authors: [ben] }],
  ['the newest of the same authors', true, { authors: [ana], since: 5 }, { authors: [ana, ben], limit: 9 }],
  ['more of the same', true, { ...dmFilter, limit: 9 }, { ...dmFilter, since: 5 }],
  ['an older page of the same authors', false, { authors: [ana], limit: 9 }, { authors: [ana], until: 5 }],
  ['a part of the same', false, { ...dmFilter, limit: 9 }, { ...dmFilter, '#k': ['3'] }],
  ['only what is new', false, { authors: [ana], limit: 0 }, { authors: [ana], limit: 9 }],
])('%s can share a message: %s', (_, isShared, filter, other) => {
  const requests = [{ filters: [filter] }, { filters: [other] }];
  expect(shareMessage(requests[0]!, requests.slice(1))).toHaveLength(isShared ? 2 : 1);
});

test('a message has at most ten filters, each of them once, and no more than relays take', () => {
  const requestOf = (kind: number, authors = 1) => ({
    filters: [{ kinds: [kind], authors: Array.from({ length: authors }, () => ana) }],
  });
  const first = requestOf(0);
  const others = [requestOf(0), ...Array.from({ length: 12 }, (_, kind) => requestOf(kind + 1))];
  expect(filtersOf(shareMessage(first, others))).toHaveLength(10);
  expect(shareMessage(first, [requestOf(1, 40), requestOf(2, 40), requestOf(3)])).toHaveLength(3);
});
