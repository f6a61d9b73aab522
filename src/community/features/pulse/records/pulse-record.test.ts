import { expect, test } from 'vitest';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { parsePulseRecord, type PulseHour, pulseRecordJson, type PulseSlot } from './pulse-record.ts';

const COMMUNITY = 'c'.repeat(64) as CommunityId;
const ROOM = 'a'.repeat(64) as ChannelId;
const START = 1_790_002_800;
const NOW = START + 1_800;
const SLOT: PulseSlot = [300, 900, 600, 600, 3, 2, 1, 40];
const HOUR: PulseHour = {
  type: 'hour',
  session: '01234567-89ab-4cde-8f01-23456789abcd',
  rev: 7,
  start: START,
  rooms: [ROOM],
  slots: [SLOT, ...Array.from({ length: 11 }, () => null)],
};
const read = (change: object) => {
  const json = { ...(JSON.parse(pulseRecordJson(COMMUNITY, HOUR)) as object), ...change };
  return parsePulseRecord(JSON.stringify(json), COMMUNITY, NOW);
};
const withSlot = (change: Partial<Record<number, number>>) => ({
  slots: [SLOT.map((value, index) => change[index] ?? value), ...HOUR.slots.slice(1)],
});

test('a record says nothing but counts and rooms, and comes back as it was', () => {
  expect(read({ people: ['somebody'] })).toEqual(HOUR);
  expect(read(withSlot({ 2: 0, 3: 0, 5: -1, 6: 0 }))).toBeDefined();
});

test.each<[string, object]>([
  ['another community', { community: 'd'.repeat(64) }],
  ['another version', { v: 2 }],
  ['eleven slots', { slots: HOUR.slots.slice(1) }],
  ['a short session', { session: HOUR.session.slice(1) }],
  ['a start within an hour', { start: START + 60 }],
  ['the future', { start: START + 3_600 }],
  ['too many rooms', { rooms: Array.from({ length: 1_001 }, () => ROOM) }],
  ['a room that is none', { rooms: ['workshop'] }],
  ['more time than there was', withSlot({ 0: 301 })],
  ['more people than were there at once', withSlot({ 1: 1_000 })],
  ['more talking than people in voice', withSlot({ 3: 601 })],
  ['rooms where nobody could tell', withSlot({ 2: 0, 3: 0, 5: -1 })],
  ['half a person', withSlot({ 4: 3.5 })],
])('%s is no record', (_, change) => {
  expect(read(change)).toBeUndefined();
});
