import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { startProfiles } from '#src/core/profiles/profile-sync.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { startSync } from '#src/core/sync/sync-scheduler.ts';
import { type MemberProfiles, watchMemberProfiles } from './watch-member-profiles.ts';

const hex = (number: number) => number.toString(16).padStart(64, '0');
const profileOf = (pubkey: string): NostrEvent => {
  const event = { pubkey, kind: 0, created_at: 1, tags: [], content: JSON.stringify({ name: pubkey.slice(-2) }) };
  return { ...event, id: pubkey.replace('0', 'f'), sig: 'signed' };
};

test('a relay that takes its time is asked for every member, and its answers are waited for', async () => {
  markBootSettled();
  const releases = [startSync(), startProfiles()];
  const query = async ([filter]: NostrFilter[]) => {
    await sleep(600);
    return (filter?.authors ?? []).map(profileOf);
  };
  const nostr = { query, relay: () => ({ query }), routeOf: () => [] } as unknown as RelayPool;
  const members = Array.from({ length: 60 }, (_, index) => hex(index + 1) as Pubkey);
  const onProfiles = vi.fn<(profiles: MemberProfiles) => void>();
  const sources = { eventStore: getEventStore(), nostr, queryClient: new QueryClient() };
  releases.push(watchMemberProfiles(members, sources, onProfiles));
  await expect.poll(() => onProfiles.mock.lastCall?.[0].size, { timeout: 8_000 }).toBe(members.length);
  for (const release of releases) release();
});
