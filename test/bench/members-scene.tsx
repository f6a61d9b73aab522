// The member list of a community, and a plain list with as many rows.
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { useKnownAuthor } from '#src/core/profiles/use-author.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { getEventStore } from '#src/core/store/event-store.ts';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { ProfileHookContext } from '#src/shell/ui/people/people-context.ts';
import { MemberList } from '#src/chat/timeline/panels/members/member-list.tsx';

/**
 * Renders the same 5,000 people as the app's member list and as bare rows to compare it with. The
 * members, their presence and the staff are built when the module loads. `keepProfiles` has to
 * finish before `Members` renders if the names are to come from the event store, because the list
 * itself receives just public keys.
 */
const MEMBERS = 5_000;
const ONLINE = 500;

/**
 * The names run through 0 to 4,999 once each, but out of order: 0, 7, 14 and so on. The offset of
 * 4,096 keeps the hexadecimal form at four digits, from "1000" to "2387", so that 16 repetitions
 * give a key of 64 characters.
 */
const members = Array.from({ length: MEMBERS }, (_, index) => ({
  name: `Member ${(index * 7) % MEMBERS}`,
  pubkey: (index + 4_096).toString(16).repeat(16) as Pubkey,
}));
const pubkeys = members.map(({ pubkey }) => pubkey);
/**
 * Presence and staff both start at the front of the list, so the three admins are among the 500
 * who are online.
 */
const presence = new Map(pubkeys.slice(0, ONLINE).map((pubkey) => [pubkey, 'online'] as const));
const staff = new Map(pubkeys.slice(0, 3).map((pubkey) => [pubkey, 'admin']));

/** Stores all profiles, as if the device had already seen everybody. */
export async function keepProfiles(): Promise<void> {
  const store = await getEventStore();
  // Each author has a single event, so the public key can serve as a unique event id as well.
  const keep = ({ name, pubkey }: (typeof members)[number]) =>
    store.event({
      id: pubkey as string as EventId,
      pubkey,
      kind: 0,
      created_at: 1,
      tags: [],
      content: JSON.stringify({ name }),
    });
  await Promise.all(members.map(keep));
}

const queryClient = new QueryClient();
const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };

export const Members = () => (
  <QueryClientProvider client={queryClient}>
    <AppProvider storageKey="bench">
      <EventStoreProvider>
        <NostrProvider relaySets={relaySets}>
          <ProfileHookContext value={useKnownAuthor}>
            <MemberList admins={staff} members={pubkeys} presence={presence} />
          </ProfileHookContext>
        </NostrProvider>
      </EventStoreProvider>
    </AppProvider>
  </QueryClientProvider>
);

/**
 * Takes the names straight from the array, without the store, presence or roles, and puts all rows
 * into the document.
 */
export const PlainMembers = () => (
  <ul className="flex-1 overflow-y-auto">
    {members.map(({ name, pubkey }) => (
      <li key={pubkey} className="flex h-12 items-center gap-2.5 px-2 hover:bg-wash">
        <span className="size-8 rounded-full bg-muted" />
        <button type="button" className="min-w-0 flex-1 truncate text-start">
          {name}
        </button>
      </li>
    ))}
  </ul>
);
