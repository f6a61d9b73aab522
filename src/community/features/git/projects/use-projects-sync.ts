import { useQuery } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { GIT_ROOT_KINDS } from '#src/core/nostr/git-kinds.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { readAnnouncements, readAnswers, readTickets } from '#src/core/wire/git/read-tickets.ts';
import type { AttachedRepository } from './project-repositories.ts';

/** Records that these repositories have been read from the relays since the page was loaded. */
const projectsSyncKey = (pubkey: string, coordinates: readonly string[]) =>
  ['git', 'projects-sync', pubkey, coordinates.join('|')] as const;

const AT_ONCE = 4;
const MAX_RELAYS = 8;
const ATTEMPTS = 2;
const MAX_TICKETS = 5_000;

/** Fetches everything about the repositories from their relays, once. */
export function useProjectsSync(repositories: readonly AttachedRepository[]) {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const pubkey = useCurrentUser().user?.pubkey ?? '';
  const coordinates = repositories.map(({ address }) => address.coordinate);
  const { isFetching, refetch } = useQuery({
    queryKey: projectsSyncKey(pubkey, coordinates),
    queryFn: async ({ signal }) => {
      const store = await eventStore;
      const waiting = [...repositories];
      const work = async () => {
        for (let next = waiting.shift(); next && !signal.aborted; next = waiting.shift()) {
          for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
            if (await readRepository({ pool: nostr, store, signal }, next)) break;
          }
        }
      };
      await Promise.all(Array.from({ length: AT_ONCE }, work));
      signal.throwIfAborted();
      return true;
    },
    enabled: repositories.length > 0,
    staleTime: Infinity,
    gcTime: Infinity,
    retry: 0,
  });
  return { isSyncing: isFetching, refresh: () => void refetch() };
}

interface Reading {
  readonly pool: Pick<RelayPool, 'asGuest'>;
  readonly store: EventStore;
  readonly signal: AbortSignal;
}

/** Resolves to whether any of the repository's relays has answered. */
async function readRepository(
  { pool, signal, store }: Reading,
  { address, relays }: AttachedRepository,
): Promise<boolean> {
  const { coordinate } = address;
  const readings = await Promise.allSettled(
    relays.slice(0, MAX_RELAYS).map(async (url) => {
      const reader = { relay: pool.asGuest.relay(url), store, signal };
      await readAnnouncements(reader, [address]);
      await readTickets(reader, [coordinate]);
      const tickets = await store.query([{ kinds: GIT_ROOT_KINDS, '#a': [coordinate], limit: MAX_TICKETS }]);
      await readAnswers(reader, new Map(tickets.map(({ id }) => [id, coordinate])));
    }),
  );
  return relays.length === 0 || readings.some(({ status }) => status === 'fulfilled');
}
