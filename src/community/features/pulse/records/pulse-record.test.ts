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

test('a record contains only counts and voice channels, and parsePulseRecord reads it back', () => {
  expect(read({ people: ['somebody'] })).toEqual(HOUR);
  expect(read(withSlot({ 2: 0, 3: 0, 5: -1, 6: 0 }))).toBeDefined();
});

test.each<[string, object]>([
  ['another community', { community: 'd'.repeat(64) }],
  ['another version', { v: 2 }],
  ['eleven slots', { slots: HOUR.slots.slice(1) }],
  ['a short session', { session: HOUR.session.slice(1) }],
  ['a start that is not a full hour', { start: START + 60 }],
  ['a start in the future', { start: START + 3_600 }],
  ['too many rooms', { rooms: Array.from({ length: 1_001 }, () => ROOM) }],
  ['an invalid room id', { rooms: ['workshop'] }],
  ['more seconds than the slot has', withSlot({ 0: 301 })],
  ['more time online than its peak allows', withSlot({ 1: 1_000 })],
  ['more shared time than time in voice', withSlot({ 3: 601 })],
  ['voice channels without known voice data', withSlot({ 2: 0, 3: 0, 5: -1 })],
  ['a fractional number of members', withSlot({ 4: 3.5 })],
])('parsePulseRecord rejects %s', (_, change) => {
  expect(read(change)).toBeUndefined();
});
