import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { wantProfileRelayHints } from '#src/core/profiles/profile-sync.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import type { ProfileCandidate } from './profile-match.ts';
import { loadProfiles } from './use-many-profiles.ts';

const RELAY_CAP = 500;
const hex = (number: number) => number.toString(16).padStart(64, '0');
const profileOf = (pubkey: string): NostrEvent => {
  const event = { pubkey, kind: 0, created_at: 1, tags: [], content: JSON.stringify({ name: pubkey.slice(-4) }) };
  return { ...event, id: pubkey.replace('0', 'f'), sig: 'signed' };
};

test('loadProfiles loads more profiles than a relay returns at once, and missing ones only once', async () => {
  const people = Array.from({ length: 1_300 }, (_, index) => hex(index + 1));
  const [stored, onRelay, onHinted] = [people.slice(0, 100), people.slice(100, 1_200), people.slice(1_200, 1_250)];
  const eventStore = await getEventStore();
  for (const pubkey of stored) await eventStore.event(profileOf(pubkey));
  wantProfileRelayHints(['wss://hinted.example']);
  const relayWith = (held: readonly string[]) => ({
    query: vi.fn<(filters: NostrFilter[]) => Promise<NostrEvent[]>>(async ([filter]) =>
      held
        .filter((pubkey) => filter?.authors?.includes(pubkey))
        .slice(0, RELAY_CAP)
        .map(profileOf),
    ),
  });
  const [own, hinted] = [relayWith(onRelay), relayWith(onHinted)];
  const nostr = { ...own, group: () => hinted, routeOf: () => [] } as unknown as RelayPool;
  const load = async () => {
    const profiles = new Map<string, ProfileCandidate>();
    const sizes: number[] = [];
    const signal = new AbortController().signal;
    await loadProfiles(people, profiles, { eventStore, nostr, signal }, () => sizes.push(profiles.size));
    return sizes;
  };
  expect(await load()).toEqual([100, 600, 1_100, 1_250]);
  const requests = own.query.mock.calls.length;
  await load();
  expect(own.query).toHaveBeenCalledTimes(requests);
});
