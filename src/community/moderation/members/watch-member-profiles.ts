import type { QueryClient } from '@tanstack/react-query';
import { chunksOf } from '#src/core/chunks-of.ts';
import { sleep } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { parseAuthorEvent, type ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { wantProfiles, wasLookedUp } from '#src/core/profiles/profile-sync.ts';

export type MemberProfiles = ReadonlyMap<Pubkey, ProfileMetadata>;

interface ProfileSources {
  readonly eventStore: Promise<EventStore>;
  readonly nostr: RelayPool;
  readonly queryClient: QueryClient;
}

/** So many are read in a few milliseconds. */
const READ_AT_ONCE = 200;
/** The list is searched and sorted anew after so many. */
const TAKEN_IN_AT_ONCE = 100;
/** All answers can come in the same moment, and are one long frame then. */
const FETCHED_AT_ONCE = 20;
const FETCH_MS = 400;

/**
 * The profiles of thousands of people, to search and sort them. First what the device has, then a few hundred at a time what
 * the relays know of the others. A query for each would keep the page busy for seconds.
 */
export function watchMemberProfiles(
  members: readonly Pubkey[],
  { eventStore, ...source }: ProfileSources,
  onProfiles: (profiles: MemberProfiles) => void,
): Release {
  const stop = new AbortController();
  const { signal } = stop;
  const profiles = new Map<Pubkey, ProfileMetadata>();

  const read = async (people: readonly Pubkey[]) => {
    const known = profiles.size;
    const store = await eventStore;
    for (const authors of chunksOf(people, READ_AT_ONCE)) {
      const events = await store.query([{ kinds: [0], authors }], { signal });
      if (signal.aborted) return;
      for (const event of events) {
        const { metadata } = parseAuthorEvent(event);
        // The newest comes first.
        if (metadata && !profiles.has(event.pubkey as Pubkey)) profiles.set(event.pubkey as Pubkey, metadata);
      }
      await sleep(0, signal);
    }
    if (profiles.size > known) onProfiles(new Map(profiles));
  };
  const follow = async () => {
    await read(members);
    const missing = members.filter((pubkey) => !profiles.has(pubkey));
    for (const people of chunksOf(missing, TAKEN_IN_AT_ONCE)) {
      const releases: Release[] = [];
      for (const few of chunksOf(people, FETCHED_AT_ONCE)) {
        if (signal.aborted) break;
        releases.push(wantProfiles(few, source));
        await sleep(FETCH_MS, signal);
      }
      // Whoever is let go before slow relays have answered would stay nameless here.
      while (!signal.aborted && (await Promise.all(people.map(wasLookedUp))).includes(false)) {
        await sleep(FETCH_MS, signal);
      }
      for (const release of releases) release();
      if (signal.aborted) return;
      await read(people);
    }
  };
  follow().catch(() => {}); // Members can still be found by their keys.
  return () => stop.abort();
}
