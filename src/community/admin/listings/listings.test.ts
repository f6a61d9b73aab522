import 'fake-indexeddb/auto';
import { naddrEncode, nprofileEncode, npubEncode, nsecEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import { DISCOVER_DIRECTORY_KEY } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { compileFilter } from '../../../../test/network/event-table.ts';
import {
  BOOST_WINDOW_SECONDS,
  boostsByListing,
  buildBoostEvent,
  filterBoostsByVouchers,
  latestBoostsForListings,
} from './boost-events.ts';
import { resolveCuratedAuthors } from './curation/curated-authors.ts';
import { parseCurationList, resolveCuration } from './curation/curation-source.ts';
import { rankSecondDegree } from './curation/network-authors.ts';
import { fetchBoostsOf } from './directory/boost-reads.ts';
import { directoryQueryOptions, fetchListingsById } from './directory/directory-page.ts';
import { mergeListings } from './directory/use-discover-directory.ts';
import { type DiscoverPool, fanOutQuery } from './fan-out-query.ts';
import { fetchFeedPage } from './feed-page.ts';
import {
  buildListingEvent,
  inviteUrlToPath,
  listingFromEvent,
  listingKey,
  liveListings,
  newestListings,
} from './listing-events.ts';

const NOW = nowSeconds();
const hex = (start: string | number) => String(start).padEnd(64, 'a');
const [ALICE, BOB, STRANGER] = ['a1', 'b2', 'c3'].map(hex) as [string, string, string];
const LINK = buildInviteLink('https://ostrel.example', hex('11'), new Uint8Array(16).fill(1), ['wss://r.example']);
const OTHER = buildInviteLink('https://other.example', hex('22'), new Uint8Array(16).fill(2), []).split('/invite/')[1]!;

let ids = 0;
const event = (fields: Partial<NostrEvent>): NostrEvent => ({
  id: (++ids).toString(16).padStart(64, '0'),
  pubkey: ALICE,
  created_at: NOW,
  kind: 3314,
  tags: [],
  content: '',
  sig: '',
  ...fields,
});
const listing = (fields: Partial<NostrEvent> = {}) => event({ content: LINK, ...fields });
const deletion = (pubkey: string, id: string) => event({ kind: 5, pubkey, tags: [['e', id]] });
const boost = (pubkey: string, listingId: string, fields: Partial<NostrEvent> = {}) =>
  event({ ...buildBoostEvent([listingId]), pubkey, ...fields });

test.each([
  ['a web link within a text', `Join us ${LINK} soon`, '11'],
  ['an invite address without a host', `nostr: ${OTHER}`, '22'],
  ['the first of two links', `${LINK}\n${OTHER}`, '11'],
  ['the first valid link', `naddr1qqq#zz ${OTHER}`, '22'],
  ['no link without a secret', LINK.split('#')[0]!, undefined],
  ['no link in a very long text', 'https://naddr1'.repeat(5_000), undefined],
])('listingFromEvent finds %s', (_, content, signer) => {
  expect(listingFromEvent(event({ content }))?.linkSigner).toBe(signer && hex(signer));
});

test('inviteUrlToPath returns the path of an invite in this app, whatever the link’s host', () => {
  expect(inviteUrlToPath(` https://elsewhere.example/invite/${OTHER} `)).toBe(`/invite/${OTHER}`);
  expect(inviteUrlToPath(OTHER)).toBe(`/invite/${OTHER}`);
  expect(inviteUrlToPath(' wss://relay.example ')).toBe('wss://relay.example');
  expect(buildListingEvent({ inviteUrl: 'https://ostrel.example/invite/naddr1' })).toBeNull();
});

test('only the publisher of a listing can delete it', () => {
  const [old, again, ofBob] = [listing({ created_at: NOW - 9 }), listing(), listing({ pubkey: BOB })];
  const events = [old, again, ofBob, deletion(BOB, again.id), deletion(BOB, ofBob.id), deletion(ALICE, ofBob.id)];
  expect(liveListings(events, new Set([hex('11')])).map(({ source }) => source)).toEqual([again, old]);
  expect(liveListings(events, new Set([hex('22')]))).toEqual([]);
});

const PLACE = hex('5');
test.each<[string, Partial<NostrEvent>, number]>([
  ['counts for 30 days', { created_at: NOW - BOOST_WINDOW_SECONDS }, 1],
  ['does not count after 30 days', { created_at: NOW - BOOST_WINDOW_SECONDS - 1 }, 0],
  ['counts if it is dated slightly in the future', { created_at: NOW + 60 }, 1],
  ['does not count if it is dated far in the future', { created_at: NOW + BOOST_WINDOW_SECONDS }, 0],
  ['counts with 18 bits of proof of work', { id: `00003${'f'.repeat(59)}` }, 1],
  ['does not count with less proof of work', { id: `00004${'f'.repeat(59)}` }, 0],
  ['does not count without its label', { tags: [['e', PLACE]] }, 0],
])('a boost %s', (_, fields, count) => {
  expect(boostsByListing([boost(BOB, PLACE, fields)], NOW).get(PLACE) ?? []).toHaveLength(count);
});

test('a user who boosts two listings of a community counts once, by the latest boost not deleted', () => {
  const [first, second, taken] = [
    boost(BOB, PLACE, { created_at: NOW - 50 }),
    boost(BOB, hex('6'), { created_at: NOW - 20 }),
    boost(BOB, PLACE),
  ];
  const boosts = boostsByListing([first, second, taken, deletion(BOB, taken.id), deletion(ALICE, second.id)], NOW);
  expect(latestBoostsForListings(boosts, [PLACE, hex('6')])).toEqual([{ pubkey: BOB, event: second }]);
});

/** Newest first, limited by both the filter and the relay. */
function poolOf(events: readonly NostrEvent[], cap = 1_000, asked: NostrFilter[] = []): DiscoverPool {
  const sorted = events.toSorted((a, b) => b.created_at - a.created_at);
  const queryStrict = async (filters: readonly NostrFilter[]) => {
    asked.push(...filters);
    return filters.flatMap((filter) =>
      sorted.filter(compileFilter(filter)).slice(0, Math.min(filter.limit ?? cap, cap)),
    );
  };
  return { relay: () => ({ queryStrict }) as unknown as RelayClient };
}

test('a stranger who lists the same link does not replace a user’s own listing', () => {
  const [old, own, copy] = [
    listing({ created_at: NOW - 9 }),
    listing(),
    listing({ pubkey: STRANGER, created_at: NOW + 9 }),
  ];
  const listings = newestListings([old, own, copy], []);
  expect(listings.map(({ source }) => source)).toEqual([copy, own]);
  const seen = mergeListings(listings, [], { authors: null, mutedPubkeys: new Set() });
  expect(seen.listings).toEqual(listings);
});

test('listings and boosts by a thousand strangers are ignored', async () => {
  const good = listing({ created_at: NOW - 500 });
  const spam = event({ pubkey: STRANGER, content: OTHER });
  const crowd = Array.from({ length: 1_000 }, (_, index) => hex(`${1_000 + index}f`));
  const events = [
    boost(BOB, good.id, { created_at: NOW - 1_000 }),
    ...crowd.flatMap((pubkey) => [boost(pubkey, spam.id), boost(pubkey, good.id)]),
  ];
  const counted = [ALICE, BOB];
  const boosts = boostsByListing(await fetchBoostsOf(poolOf(events), ['wss://r'], [good.id, spam.id], counted));
  const boostersOf = ({ id }: NostrEvent) =>
    filterBoostsByVouchers(boosts.get(id) ?? [], new Set(counted), ALICE).map(({ pubkey }) => pubkey);
  expect([boostersOf(good), boostersOf(spam)]).toEqual([[BOB], []]);

  const all = [good, spam].flatMap((source) => listingFromEvent(source)!);
  const seen = mergeListings(all, [], { authors: counted, mutedPubkeys: new Set() });
  expect(seen.listings.map(({ source }) => source)).toEqual([good]);
});

test('a stranger’s listing is shown if it is boosted, unless its publisher is muted', () => {
  const [own, foreign] = [listing(), event({ pubkey: STRANGER, content: OTHER })].map((each) =>
    listingFromEvent(each)!,
  );
  const merge = (muted: string[]) =>
    mergeListings([own!], [foreign!], { authors: [ALICE], mutedPubkeys: new Set(muted) });
  expect(merge([])).toEqual({ listings: [own, foreign], boostOnly: new Set([listingKey(foreign!)]) });
  expect(merge([STRANGER])).toEqual({ listings: [own], boostOnly: new Set() });
});

const readAll = async (pool: DiscoverPool, relays: string[]) => {
  const pages: number[][] = [];
  let until: number | undefined;
  do {
    const page = await fetchFeedPage(pool, relays, { groups: [[{ kinds: [3314] }]], until, isWanted: () => true });
    pages.push(page.events.map((each) => each.created_at));
    until = page.cursor;
  } while (until !== undefined && pages.length < 9);
  return pages;
};

test('fetchFeedPage continues below the fullest relay, and past a second with 350 events', async () => {
  const many = Array.from({ length: 150 }, (_, index) => listing({ created_at: NOW - index }));
  const few = [listing({ created_at: NOW - 20 }), listing({ created_at: NOW - 500 })];
  const [first, second] = [poolOf(many), poolOf(few)];
  const both: DiscoverPool = { relay: (url) => (url === 'wss://1' ? first : second).relay(url) };
  const [top, rest] = await readAll(both, ['wss://1', 'wss://2']);
  expect([top?.length, Math.min(...top!)]).toEqual([101, NOW - 99]);
  expect(Math.min(...rest!)).toBe(NOW - 500);

  const burst = [
    ...Array.from({ length: 350 }, () => listing({ created_at: NOW - 5 })),
    listing({ created_at: NOW - 9 }),
  ];
  const pages = await readAll(poolOf(burst), ['wss://1']);
  expect(pages.map(({ length }) => length)).toEqual([100, 350, 1]);
});

test('a listing dated in the future is not shown, even if it is boosted', async () => {
  const events = [listing({ created_at: NOW + 86_400 }), listing()];
  expect(await readAll(poolOf(events), ['wss://1'])).toEqual([[NOW]]);
  const ids = events.map(({ id }) => id);
  expect(await fetchListingsById(poolOf(events), ['wss://1'], ids)).toMatchObject([{ source: events[1] }]);
});

test('offline, listings and boosts reject instead of being empty, unless listings are cached', async () => {
  const offline: DiscoverPool = { relay: () => ({ queryStrict: () => Promise.reject(new Error()) }) as never };
  const { queryFn } = directoryQueryOptions(offline, ['wss://1'], [ALICE]);
  const { signal } = new AbortController();
  await expect(queryFn({ pageParam: undefined, signal })).rejects.toThrow('No relay has answered');
  await expect(fetchBoostsOf(offline, ['wss://1'], [hex('1')], [ALICE])).rejects.toThrow('No relay has answered');
  await getLocalDb().kv.set(DISCOVER_DIRECTORY_KEY, {
    invites: [listing(), listing({ pubkey: BOB })].map(listingFromEvent),
  });
  expect((await queryFn({ pageParam: undefined, signal })).invites).toHaveLength(1);
});

test('fanOutQuery waits for a silent relay no longer than graceMs', async () => {
  const quick = poolOf([listing()]).relay('');
  const silent = (_: unknown, { signal }: { signal: AbortSignal }) =>
    new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  const relay = (url: string) => (url === 'quick' ? quick : ({ queryStrict: silent } as unknown as RelayClient));
  expect(await fanOutQuery({ relay }, ['silent', 'quick'], [[{}]], undefined, { graceMs: 5 })).toHaveLength(1);
});

const list = (kind: number) => naddrEncode({ kind, pubkey: ALICE, identifier: 'good', relays: ['ws://a.example'] });
test.each<[string, string, unknown]>([
  [
    'a user as an npub or a hex key in capital letters',
    `nostr:${npubEncode(ALICE).toUpperCase()}, ${ALICE.toUpperCase()}`,
    [`3:${ALICE}`],
  ],
  [
    'a list and a profile with their relays',
    `${list(30_000)} ${nprofileEncode({ pubkey: BOB, relays: ['wss://b.example', 'wss://10.0.0.1'] })}`,
    [`30000:${ALICE}`, `3:${BOB} wss://b.example`],
  ],
  ['the address of an event that is not a list', list(10_002), "That naddr doesn't point to an addressable list."],
  ['nobody', 'None', []],
  ['“none” together with a user', `none ${ALICE}`, "“none” can't be combined with lists."],
  ['a secret key', nsecEncode(new Uint8Array(32).fill(1)), 'Not a valid naddr, npub, or hex pubkey.'],
])('parseCurationList reads or rejects %s', (_, text, expected) => {
  const parsed = parseCurationList(text);
  const sources = parsed.ok && parsed.sources.filter((source) => source.type !== 'none');
  const shown =
    sources &&
    sources.map((source) => [`${'kind' in source ? source.kind : 3}:${source.pubkey}`, ...source.relays].join(' '));
  expect(parsed.ok ? shown : parsed.error).toEqual(expected);
});

test('relays that only a curator names are queried as a guest', async () => {
  const list = event({ kind: 3, pubkey: BOB, tags: [['p', ALICE]] });
  const calls: string[] = [];
  const noted = (way: string, events: readonly NostrEvent[]) => ({
    relay: (url: string) => {
      calls.push(`${way} ${url}`);
      return poolOf(events).relay(url);
    },
  });
  const pool = { ...noted('as the account:', []), asGuest: noted('as a guest:', [list]) };
  const source = { type: 'follows', pubkey: BOB, relays: ['wss://own', 'wss://named'] } as const;
  expect(await resolveCuratedAuthors(pool, ['wss://own'], [source])).toEqual([BOB, ALICE]);
  expect(calls).toEqual(['as the account: wss://own', 'as a guest: wss://named']);
});

test.each([
  ['the user’s choice', 'none', true, true],
  ['a choice that is not allowed', 'none', false, false],
  ['an empty choice, by the default', '', true, false],
  ['an invalid choice, by the default', 'noone', true, false],
])('resolveCuration decides whether everyone is listed for %s: %#', (_, setting, isAllowed, everyone) => {
  expect(resolveCuration(setting, isAllowed, 'none')).toEqual({ sources: [], everyone });
});

test('rankSecondDegree sorts users by how many followed users follow them', () => {
  const [x, y, z] = ['d', 'e', 'f'].map(hex) as [string, string, string];
  const lists = new Map([
    [BOB, [x, z, ALICE]],
    [STRANGER, [z, y, BOB, z]],
  ]);
  expect(rankSecondDegree(ALICE, [BOB, STRANGER], lists)).toEqual([z, x, y]);
});
