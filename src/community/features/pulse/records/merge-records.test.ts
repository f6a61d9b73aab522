import { expect, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import {
  consensusSlot,
  dayRecordHours,
  mergeFreshRecords,
  mergePulseRecords,
  type PulseRecordEntry,
} from './merge-records.ts';
import type { PulseSlot } from './pulse-record.ts';

const DAY_START = 1_790_035_200;
const EVENING = DAY_START + 19 * 3_600;
const [ANN, BEN, CLEO, LIAR, STRANGER] = ['1', '2', '3', '4', '5'].map((char) => char.repeat(64)) as Pubkey[];
const MEMBERS = new Set([ANN, BEN, CLEO, LIAR] as string[]);
const ROOM = 'a'.repeat(64) as ChannelId;
const ROOMS = new Set<string>([ROOM]);

/** Six members online, two of them in voice together. */
const SEEN: PulseSlot = [300, 1_800, 600, 600, 6, 2, 1, 40];
const hour = (author: Pubkey | undefined, slot: PulseSlot, change: object = {}): PulseRecordEntry => ({
  author: author!,
  record: {
    type: 'hour',
    session: author!.slice(0, 36),
    rev: 1,
    start: EVENING,
    rooms: [ROOM],
    slots: Array.from({ length: 12 }, () => slot),
    ...change,
  },
});
const merge = (...entries: readonly PulseRecordEntry[]) => mergePulseRecords(entries, MEMBERS, ROOMS).get(EVENING);
const AGREED = {
  start: EVENING,
  online: { observed: 3_600, personSeconds: 21_600, peak: 6 },
  voice: { observed: 3_600, personSeconds: 7_200, sharedSeconds: 7_200, peak: 2, rooms: 1 },
  members: 40,
};

test('one false record does not change the result of three that agree', () => {
  const honest = [ANN, BEN, CLEO].map((author) => hour(author, SEEN));
  expect(merge(...honest)).toEqual({ ...AGREED, observers: 3 });
  for (const lie of [
    [300, 30_000_000, 30_000_000, 30_000_000, 100_000, 100_000, 1_000, 100_000],
    [300, 0, 0, 0, 0, 0, 0, 0],
  ] as const) {
    expect(merge(hour(LIAR, lie), ...honest)).toEqual({ ...AGREED, observers: 4 });
    // Reporting it from many pages doesn't help either.
    const pages = ['a', 'b', 'c', 'd', 'e'].map((char) => hour(LIAR, lie, { session: char.repeat(36) }));
    expect(merge(...pages, ...honest)).toEqual({ ...AGREED, observers: 4 });
    // Nor does a record of the whole day.
    const hours = Array.from({ length: 24 }, () => [3_600, ...lie.slice(1)] as unknown as PulseSlot);
    const day = { type: 'day', rev: 1, start: DAY_START, rooms: [ROOM], hours } as const;
    expect(merge({ author: LIAR!, record: day }, ...honest)).toEqual({ ...AGREED, observers: 4 });
  }
});

test.each<[string, readonly PulseRecordEntry[]]>([
  ['strangers', [hour(STRANGER, [300, 0, 0, 0, 0, 0, 0, 1])]],
  ['an earlier revision', [hour(ANN, [300, 0, 0, 0, 0, 0, 0, 1], { rev: 0.5 })]],
  ['a record that covers only a part of the time', [hour(BEN, [200, 0, 0, 0, 0, 0, 0, 1])]],
  ['a record about other voice channels', [hour(BEN, SEEN, { rooms: ['b'.repeat(64)] })]],
])('mergePulseRecords keeps the result despite %s', (_, others) => {
  expect(merge(hour(ANN, SEEN), ...others)).toMatchObject(AGREED);
});

test('consensusSlot uses only observers who saw nearly as much as the best one', () => {
  const slots: PulseSlot[] = [
    [300, 900, 0, 0, 4, 0, 0, 40],
    [295, 880, 0, 0, 3, 0, 0, 41],
    [200, 500, 0, 0, 3, 0, 0, 40],
  ];
  expect(consensusSlot(slots, 15)).toEqual([300, 880, 0, 0, 3, 0, 0, 40]);
});

test('dayRecordHours has the same values as the hour records, and null for unknown hours', () => {
  const hours = mergePulseRecords(
    [hour(ANN, SEEN), hour(ANN, SEEN, { start: EVENING + 3_600, rooms: ['b'.repeat(64)] })],
    MEMBERS,
    ROOMS,
  );
  const day = dayRecordHours(hours, DAY_START);
  expect(day.slice(18, 22)).toEqual([
    null,
    [3_600, 21_600, 7_200, 7_200, 6, 2, 1, 40],
    [3_600, 21_600, 0, 0, 6, -1, 0, 40],
    null,
  ]);
  const record = { type: 'day', rev: 1, start: DAY_START, rooms: [ROOM], hours: day } as const;
  expect(merge({ author: BEN!, record })).toEqual({ ...AGREED, observers: 1 });
});

test('mergeFreshRecords returns the same as merging all records again', () => {
  const published = [hour(ANN, SEEN), hour(BEN, SEEN), hour(ANN, SEEN, { start: EVENING - 3_600 })];
  const [before, after] = [[...published, hour(CLEO, SEEN)], [hour(CLEO, [300, 0, 0, 0, 0, 0, 0, 40], { rev: 2 })]];
  const fresh = mergeFreshRecords(mergePulseRecords(before, MEMBERS, ROOMS), before, after, MEMBERS, ROOMS);
  expect(fresh).toEqual(mergePulseRecords([...before, ...after], MEMBERS, ROOMS));
});
