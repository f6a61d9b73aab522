import { describe, expect, test } from 'vitest';
import type { NostrFilter } from '../contracts/events.ts';
import type { Pubkey } from '../contracts/ids.ts';
import {
  bootCovered,
  bootRecordAfterRound,
  readBootRecord,
  splitBootFilters,
  updateBootRecord,
} from './boot-record.ts';
import { filtersWiden } from './plan-change.ts';
import { dmWireInputs, groupWireInputs } from './room-inputs.ts';
import { roundSince, shapeRoundFilters } from './round-filters.ts';
import { wireLivenessVerdict } from './round-liveness.ts';
import { compileWireSpec } from './wire-spec.ts';

const NOW = 10_000_000;
const DAY = 86_400;
const me = 'a'.repeat(64) as Pubkey;

test('compileWireSpec returns one entry per relay, whatever the order of its inputs', () => {
  const groups = [
    { id: 'b', relay: 'wss://one.example/' },
    { id: 'a', relay: 'WSS://One.example' },
    { id: 'c', relay: 'wss://two.example', velk: true },
    { id: 'd', relay: 'not a relay' },
    { id: 'quiet', relay: 'wss://three.example', onlyNaming: me },
  ];
  const dms = dmWireInputs(me, ['wss://two.example'], ['c', 'b', 'c']);
  const spec = compileWireSpec([...groupWireInputs(groups), ...dms]);
  expect(spec.subs).toMatchObject([
    { relay: 'wss://one.example', filters: [{ '#h': ['a', 'b'], kinds: [9, 1068, 5, 9005] }] },
    { relay: 'wss://three.example', filters: [{ '#h': ['quiet'], '#p': [me] }] },
    {
      relay: 'wss://two.example',
      filters: [{ '#h': ['c'] }, { authors: [me] }, { authors: ['b', 'c'] }, { '#p': [me] }],
    },
  ]);
  expect(compileWireSpec([...groupWireInputs(groups.toReversed()), ...dms]).sig).toBe(spec.sig);
});

test.each([
  ['a minute before the last read', NOW - 1000, NOW - 1060],
  ['at most a week ago', NOW - 30 * DAY, NOW - 7 * DAY],
  ['five minutes ago on a new relay', undefined, NOW - 300],
])('a round starts %s', (_, cursor, since) => expect(roundSince(cursor, NOW)).toBe(since));

test.each<[string, NostrFilter, keepOwnSince: boolean, warm: boolean, NostrFilter]>([
  [
    'requests up to 100 wraps of the last two days',
    { kinds: [1059], '#p': [me] },
    false,
    false,
    { since: NOW - 176_400, limit: 100 },
  ],
  [
    'requests only 10 wraps from a known relay',
    { kinds: [1059], '#p': [me] },
    false,
    true,
    { since: NOW - 176_400, limit: 10 },
  ],
  [
    'requests streams from the start of the round',
    { kinds: [1059], authors: [me], since: 5 },
    false,
    true,
    { since: NOW - 9 },
  ],
  [
    'requests streams from their own since if keepOwnSince is set',
    { kinds: [1059], authors: [me], since: 5 },
    true,
    true,
    { since: 5 },
  ],
  [
    'limits long threads to 100 events',
    { kinds: [1111], '#E': ['x'], limit: 4000 },
    false,
    true,
    { since: NOW - 9, limit: 100 },
  ],
  [
    'does not limit long threads on a new relay',
    { kinds: [1111], '#E': ['x'], limit: 4000 },
    false,
    false,
    { since: NOW - 9, limit: 4000 },
  ],
])('shapeRoundFilters %s', (_, filter, keepOwnSince, warm, expected) =>
  expect(shapeRoundFilters([filter], NOW - 9, NOW, keepOwnSince, warm)).toEqual([{ ...filter, ...expected }]),
);

describe('the boot record', () => {
  const [known, unknown] = ['1'.repeat(64), '2'.repeat(64)];
  const comments = { kinds: [1111], '#E': [known, unknown], since: 7 };
  const states = { kinds: [1633, 1630, 1631, 1632], '#e': [known], since: 7 };
  const record = bootRecordAfterRound(undefined, [{ ...comments, '#E': [known] }, states], NOW - 5000, NOW);

  test('makes known threads start at the last round, and unknown ones at their beginning', () => {
    expect(splitBootFilters([comments, { kinds: [1] }], record, 60)).toEqual([
      { ...comments, '#E': [unknown] },
      { ...comments, '#E': [known], since: NOW - 5060 },
      { kinds: [1] },
    ]);
    const times = readBootRecord(record);
    expect([bootCovered(times, known), bootCovered(times, unknown)]).toEqual([true, false]);
  });

  test.each([
    ['is not updated for a quarter of an hour', NOW - 4101, 900, undefined],
    ['is updated after a quarter of an hour', NOW - 4100, 900, { [NOW - 4100]: ['c:x'] }],
    ['is updated immediately without a threshold', NOW - 4999, 0, { [NOW - 4999]: ['c:x'] }],
    ['drops threads that are no longer requested', NOW + 8 * DAY, 900, { [NOW + 8 * DAY]: ['c:x'] }],
  ])('%s', (_, roundSecs, threshold, expected) => {
    const before = {
      [NOW - 5000]: ['c:x'],
      [NOW - 6000]: ['c:x', ...(roundSecs > NOW ? ['a:old'] : [])],
      later: ['c:y'],
    };
    expect(updateBootRecord(before, ['c:x'], roundSecs, Math.max(NOW, roundSecs), threshold)).toEqual(expected);
  });
});

test.each<[string, NostrFilter[], NostrFilter[], boolean]>([
  ['true for an additional author', [{ kinds: [1], authors: ['a'] }], [{ kinds: [1], authors: ['b', 'a'] }], true],
  ['true for an additional filter', [{ kinds: [1] }], [{ kinds: [2] }, { kinds: [1] }], true],
  ['false for a different author', [{ authors: ['a'] }], [{ authors: ['b'] }], false],
  ['false for an additional condition', [{ kinds: [1] }], [{ kinds: [1], authors: ['a'] }], false],
  ['false for a later since', [{ kinds: [1], since: 1 }], [{ kinds: [1], since: 2 }], false],
])('filtersWiden is %s (case %#)', (_, before, after, widens) => expect(filtersWiden(before, after)).toBe(widens));

test('a round older than 15 minutes is replaced once it has been quiet for 45 seconds', () => {
  const signs = { startMs: 0, heardMs: 860_000, isAnswered: true, isProbing: false };
  expect([899_999, 904_999, 905_000].map((nowMs) => wireLivenessVerdict(nowMs, signs))).toEqual([
    undefined,
    undefined,
    'rotate',
  ]);
});
