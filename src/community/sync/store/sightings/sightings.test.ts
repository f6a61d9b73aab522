import 'fake-indexeddb/auto';
import { afterEach, expect, test, vi } from 'vitest';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import {
  isEstablishedAuthor,
  isMediaHeldFor,
  mergeSightings,
  nextSightingMaturity,
  type SightingsRecord,
  sightingsVerdictChanged,
} from './fold-sightings.ts';
import { getChannelSightings, recordSightings, subscribeSightings } from './sightings.ts';
import { isTrustedMediaUrl, isUntrustedMediaHost, trustedMediaHostSet } from './trusted-media-hosts.ts';

const [ana, ben, cem] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey, Pubkey];
const channel = 'c1'.repeat(32) as ChannelId;
const [MINUTE, DAY] = [60_000, 86_400_000];
const START = 1_700_000_000_000;

/** The channel's first history shows Ana; Ben appears an hour later. */
const opened = mergeSightings(undefined, channel, [[ana, START - DAY]], START)!;
const later = mergeSightings(opened, channel, [[ben, START - 10 * DAY]], START + 60 * MINUTE)!;

test.each<[string, Pubkey, number, boolean]>([
  ['true at once for an author in the channel’s first history', ana, START, true],
  ['false for a later author, whatever the date of the message', ben, START + 61 * MINUTE, false],
  ['true for a later author after a day', ben, START + 60 * MINUTE + DAY, true],
  ['false for an author who was never seen', cem, START + 10 * DAY, false],
])('isEstablishedAuthor is %s', (_, author, nowMs, expected) => {
  expect(isEstablishedAuthor(later, author, nowMs)).toBe(expected);
});

test('sightingsVerdictChanged and nextSightingMaturity report when an author becomes established', () => {
  expect(mergeSightings(later, channel, [[ben, START]], START + DAY)).toBeUndefined();
  expect(nextSightingMaturity(later, START + 60 * MINUTE)).toBe(START + 60 * MINUTE + DAY);
  expect(nextSightingMaturity(later, START + 3 * DAY)).toBeUndefined();
  expect(sightingsVerdictChanged(opened, later, START + 61 * MINUTE)).toBe(false);
  expect(sightingsVerdictChanged(opened, later, START + 2 * DAY)).toBe(true);
  expect(sightingsVerdictChanged(undefined, later, START)).toBe(true);
});

test('mergeSightings keeps at most 5,000 authors, and drops the latest', () => {
  const crowd = Array.from({ length: 5001 }, (_, index): [Pubkey, number] => [`${index}` as Pubkey, START - index]);
  const record = mergeSightings(undefined, channel, crowd, START)!;
  const { authors } = record;
  expect([Object.keys(authors).length, '0' in authors, '5000' in authors]).toEqual([5000, false, true]);
  // Screens report the authors they show after every change, so a repeated report must not count as one.
  expect(mergeSightings(record, channel, [[ana, START]], START + DAY)).toBeUndefined();
});

test.each<[string, Partial<Parameters<typeof isMediaHeldFor>[1]>, boolean]>([
  ['a newcomer', {}, true],
  ['oneself', { self: ben }, false],
  ['everyone in the mode "always"', { mode: 'always' }, false],
  ['staff', { isStaff: () => true }, false],
  ['friends', { follows: new Set([ben]) }, false],
  ['friends in the mode "never"', { mode: 'never', follows: new Set([ben]) }, true],
  ['authors while no sightings are loaded', { sightings: undefined }, true],
  ['established authors', { now: START + 9 * DAY }, false],
])('isMediaHeldFor decides about media of %s', (_, context, held) => {
  const base = { self: ana, mode: 'trusted', sightings: later, now: START + 61 * MINUTE } as const;
  expect(isMediaHeldFor(ben, { ...base, ...context })).toBe(held);
});

test.each([
  ['https://pics.example/x', true],
  ['HTTPS://cdn.pics.example/x', true],
  ['http://pics.example/x', false],
  ['https://example/x', false],
  ['https://notpics.example/x', false],
  ['https://pics.example.evil.test/x', false],
  ['https://own.test/x', true],
])('%s is a trusted media URL: %s', (url, trusted) => {
  const hosts = trustedMediaHostSet(['https://own.test/'], [' Pics.Example ', 'localhost', 'https://']);
  expect(isTrustedMediaUrl(url, hosts)).toBe(trusted);
  expect(isUntrustedMediaHost(ana, url, { self: ben, proxied: false }, hosts)).toBe(!trusted);
  expect(isUntrustedMediaHost(ana, url, { self: ben, proxied: true }, hosts)).toBe(false);
});

afterEach(() => void vi.useRealTimers());

test('sightings apply immediately and are stored two seconds later', async () => {
  const community = 'c0'.repeat(32) as CommunityId;
  const heard = vi.fn<() => void>();
  subscribeSightings(heard);
  recordSightings(community, channel, [[ana, START]]);
  expect(getChannelSightings(community)).toBeUndefined();
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(1));
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  recordSightings(community, channel, [[ana, START]]);
  expect(getChannelSightings(community)).toMatchObject({
    authors: { [ana]: START },
  } satisfies Partial<SightingsRecord>);
  const stored = () => getLocalDb().kv.get(`t2seen:${community}`);
  expect(await stored()).toBeUndefined();
  vi.advanceTimersByTime(2000);
  expect(await stored()).toMatchObject({ v: 1 });
  expect(heard).toHaveBeenCalledTimes(2);
});
