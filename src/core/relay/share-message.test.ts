import { expect, test } from 'vitest';
import type { NostrFilter } from '../contracts/events.ts';
import { filtersOf, shareMessage } from './share-message.ts';

const [ana, ben] = ['a'.repeat(64), 'b'.repeat(64)];
const dmFilter = { kinds: [1059], '#p': [ana] };

test.each<[string, boolean, NostrFilter, NostrFilter]>([
  ['other kinds', true, { kinds: [0], until: 9 }, { kinds: [1], '#e': [ana] }],
  ['other authors', true, { authors: [ana], until: 9 }, { authors: [ben] }],
  ['the newest events of the same author', true, { authors: [ana], since: 5 }, { authors: [ana, ben], limit: 9 }],
  ['the same events since a date', true, { ...dmFilter, limit: 9 }, { ...dmFilter, since: 5 }],
  ['an older page of the same authors', false, { authors: [ana], limit: 9 }, { authors: [ana], until: 5 }],
  ['a subset of the same events', false, { ...dmFilter, limit: 9 }, { ...dmFilter, '#k': ['3'] }],
  ['stored events, while it wants only new ones', false, { authors: [ana], limit: 0 }, { authors: [ana], limit: 9 }],
])('a request can share a message with one for %s: %s', (_, isShared, filter, other) => {
  const requests = [{ filters: [filter] }, { filters: [other] }];
  expect(shareMessage(requests[0]!, requests.slice(1))).toHaveLength(isShared ? 2 : 1);
});

test('a message has at most ten distinct filters, and a limited number of authors', () => {
  const requestOf = (kind: number, authors = 1) => ({
    filters: [{ kinds: [kind], authors: Array.from({ length: authors }, () => ana) }],
  });
  const first = requestOf(0);
  const others = [requestOf(0), ...Array.from({ length: 12 }, (_, kind) => requestOf(kind + 1))];
  expect(filtersOf(shareMessage(first, others))).toHaveLength(10);
  expect(shareMessage(first, [requestOf(1, 40), requestOf(2, 40), requestOf(3)])).toHaveLength(3);
});
