import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { waitingGuest } from '#src/core/relay/waiting-guest.ts';
import { discoverEventByReferences, hintRelaysForFetch, queryAuthorOutbox, queryHintedRelays } from './find-event.ts';

const sign = (kind: number, tags: string[][] = []): NostrEvent =>
  finalizeEvent({ kind, tags, content: '', created_at: 1 }, generateSecretKey());

const note = sign(1);
const filter = { ids: [note.id], limit: 1 };
const { signal } = new AbortController();

/** A pool with connected relays that have some events, and other relays that links can name. */
function poolWith(connected: readonly NostrEvent[], elsewhere: Readonly<Record<string, NostrEvent>> = {}) {
  const visited: string[] = [];
  const wants = ({ kinds, ids, ...named }: NostrFilter, event: NostrEvent) =>
    (!kinds || kinds.includes(event.kind)) &&
    (!ids || ids.includes(event.id)) &&
    (!named['#q'] || event.tags.some(([name]) => name === 'q')) &&
    !named['#e'];
  const pool = {
    query: async (filters: readonly NostrFilter[]) =>
      connected.filter((event) => filters.some((each) => wants(each, event))),
    asGuest: {
      relay: (url: string) => {
        visited.push(url);
        const event = elsewhere[url];
        return { query: async () => (event ? [event] : Promise.reject(new Error('gone'))) };
      },
    },
  };
  return { pool: pool as unknown as RelayPool, visited };
}

test('hintRelaysForFetch keeps only encrypted relays outside private networks', () => {
  const named = ['ws://a.example', 'wss://localhost', 'wss://10.1.2.3', 'no relay', 'WSS://B.example/'];
  expect(hintRelaysForFetch(named)).toEqual(hintRelaysForFetch(['wss://b.example']));
  expect(hintRelaysForFetch(named)).toHaveLength(1);
});

test('queryHintedRelays asks at most five relays, and stops at the first that has the event', async () => {
  const named = Array.from({ length: 7 }, (_, at) => `wss://r${at}.example`);
  const urls = hintRelaysForFetch(named);
  const { pool, visited } = poolWith([], { [urls[4]!]: note, [urls[6]!]: note });
  expect(await queryHintedRelays(pool, [...named, named[0]!], filter, signal)).toBe(note);
  expect(visited).toEqual(urls.slice(0, 5));
});

test('waitingGuest contacts only relays in use while other relays are on hold', async () => {
  const [used = '', home = ''] = hintRelaysForFetch(['wss://used.example', 'wss://home.example']);
  const { pool, visited } = poolWith([sign(10_002, [['r', home]])], { [home]: note, [used]: note });
  const inUse = new Map([[used as RelayUrl, { heardMs: 0 }]]);
  const find = (isHeld: boolean) => {
    const careful = { query: pool.query, asGuest: waitingGuest({ ...pool, relays: inUse }, () => isHeld) };
    return Promise.all([
      queryHintedRelays(careful, [home], filter, signal),
      queryHintedRelays(careful, [used], filter, signal),
      queryAuthorOutbox(careful, note.pubkey, filter, signal),
    ]);
  };
  expect(await find(true)).toEqual([null, note, null]);
  expect(visited).toEqual([used]);
  expect(await find(false)).toEqual([note, note, note]);
});

test('queryAuthorOutbox asks the author’s write relays, except those in a private network', async () => {
  const [home = ''] = hintRelaysForFetch(['wss://home.example']);
  const list = sign(10_002, [
    ['r', 'wss://192.168.0.1'],
    ['r', 'wss://inbox.example', 'read'],
    ['r', home],
  ]);
  const { pool, visited } = poolWith([list], { [home]: note });
  expect(await queryAuthorOutbox(pool, note.pubkey, filter, signal)).toBe(note);
  expect(visited).toEqual([home]);
});

test('discoverEventByReferences finds an event through the relay in another event’s q tag', async () => {
  const [there = ''] = hintRelaysForFetch(['wss://there.example']);
  const answer = sign(1, [['q', note.id, there, note.pubkey]]);
  const { pool } = poolWith([answer], { [there]: note });
  expect(await discoverEventByReferences(pool, note.id, filter, signal)).toBe(note);
  expect(await discoverEventByReferences(poolWith([]).pool, note.id, filter, signal)).toBeNull();
});
