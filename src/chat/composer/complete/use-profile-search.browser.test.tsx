import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { seedAuthorProfile } from '#src/core/profiles/profile-sync.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { FollowedPeopleContext } from './followed-people.ts';
import { useProfileSearch, useRestrictedMentionCandidates } from './use-profile-search.ts';

const profileOf = (name: string, created_at = 1) =>
  finalizeEvent({ kind: 0, created_at, tags: [], content: JSON.stringify({ name }) }, generateSecretKey());
const joanna = profileOf('Joanna');
/** Among equal matches, the newest profile comes first. */
const anna = profileOf('Anna', 2);
const annoying = profileOf('Annoying');
const PROFILES = [joanna, anna, annoying, profileOf('Annabel')];

const RELAYS = ['wss://relay.example' as RelayUrl];
const RELAY_SETS = {
  poolReadRelays: RELAYS,
  preferredReadRelays: RELAYS,
  poolWriteRelays: RELAYS,
  poolSearchRelays: RELAYS,
};
const MUTES = { mutedPubkeys: new Set([annoying.pubkey]), ready: true, wireReady: true, configReady: true };

const searches: string[] = [];

/** A relay that has all profiles except Oona's, and can't search for her name. */
class Relay {
  onopen?: () => void;
  onclose?: () => void;
  onmessage?: (message: { data: string }) => void;

  constructor() {
    setTimeout(() => this.onopen?.(), 0);
  }

  send(frame: string) {
    const [command, id, ...filters] = JSON.parse(frame) as [string, string, ...NostrFilter[]];
    if (command !== 'REQ') return;
    const frames = filters.flatMap(findProfiles).map((event) => ['EVENT', id, event]);
    setTimeout(() => {
      for (const answer of [...frames, ['EOSE', id]]) this.onmessage?.({ data: JSON.stringify(answer) });
    }, 0);
  }

  close() {
    this.onclose?.();
  }
}

function findProfiles({ search, authors }: NostrFilter) {
  if (search === undefined) return PROFILES.filter(({ pubkey }) => authors?.includes(pubkey));
  searches.push(search);
  const [word = ''] = search.split(' ');
  if (word === 'oona') return PROFILES;
  return PROFILES.filter(({ content }) => content.toLowerCase().includes(word));
}

afterEach(() => {
  vi.unstubAllGlobals();
});

function Found({ text }: { readonly text: string }) {
  const { data = [], isFetching } = useProfileSearch(text);
  const members = useRestrictedMentionCandidates([annoying.pubkey, joanna.pubkey, anna.pubkey], text);
  const names = (people: typeof members) => people.map(({ metadata }) => metadata.name).join(' ');
  return `${names(data)}${isFetching ? '…' : ''} | ${names(members)}`;
}

test('useProfileSearch merges followed users and relay results, without muted users', async () => {
  vi.stubGlobal('WebSocket', Relay);
  const queryClient = new QueryClient();
  const oona = profileOf('Oona');
  seedAuthorProfile(queryClient, oona.pubkey, oona);
  const search = (text: string) => (
    <QueryClientProvider client={queryClient}>
      <EventStoreProvider>
        <MuteListContext value={MUTES}>
          <FollowedPeopleContext value={[joanna.pubkey]}>
            <NostrProvider relaySets={RELAY_SETS}>
              <Found text={text} />
            </NostrProvider>
          </FollowedPeopleContext>
        </MuteListContext>
      </EventStoreProvider>
    </QueryClientProvider>
  );
  const { container, rerender } = await render(search(''));
  await expect.poll(() => container.textContent).toBe(' | Anna Joanna');
  for (const text of ['a', 'an', 'ann']) {
    await rerender(search(text));
    // "No such person" must not be shown before the search has finished.
    expect(container.textContent).toContain('… |');
  }
  await expect.poll(() => container.textContent).toBe('Anna Annabel Joanna | Anna Joanna');
  expect(searches).toEqual(['ann autocomplete:true sort:top']);

  await rerender(search('annab'));
  expect(container.textContent, 'whoever no longer fits leaves with the letter').toBe('Annabel… | ');

  await rerender(search('oona'));
  await expect
    .poll(() => container.textContent, { message: 'a relay that can’t search names anybody, and hides nobody' })
    .toBe('Oona | ');
});
