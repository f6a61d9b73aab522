import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { lazyModule } from '#src/core/waves.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { useSavedCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';

/** The members of the account's communities. `communities` includes the held keys of each. */
const fellowMembersKey = (communities: readonly string[]) =>
  ['dm-fellow-members', communities.toSorted().join()] as const;

const loadModule = lazyModule('page', () => import('./load-fellow-members.ts'));

const NOBODY: ReadonlySet<string> = new Set();

/** Each read goes through all members, and in communities with thousands of them someone joins all the time. */
const pauseFor = (members = NOBODY): number => (members.size > 1_000 ? 30_000 : 1_000);

/** The members of the account's communities, who don't count as strangers. */
export function useFellowMembers() {
  const queryClient = useQueryClient();
  const communities = useSavedCommunityEntries().flatMap((entry) => communityFromEntry(entry) ?? []);
  const queryKey = fellowMembersKey(
    communities.map(({ heldRoots, idHex }) => `${idHex}:${heldRoots.map(({ epoch }) => epoch).join('-')}`),
  );
  const { data = NOBODY, isLoading } = useQuery<ReadonlySet<string>>({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey,
    queryFn: communities.length > 0 ? async () => (await loadModule()).loadFellowMembers(communities) : skipToken,
    staleTime: Infinity,
    refetchInterval: ({ state }) => state.isInvalidated && pauseFor(state.data),
    refetchIntervalInBackground: true,
    structuralSharing: shareSet,
  });
  useWireScopes((scopes) => {
    const hasChanged = communities.some(({ idHex }) => scopes.has(communityGuestbookScope(idHex)));
    if (hasChanged) void queryClient.invalidateQueries({ queryKey, refetchType: 'none' });
  });
  return { fellows: data, isLoading };
}

/** Keeps the set's identity while its members are the same, to avoid rendering again. */
function shareSet(before: unknown, next: unknown): unknown {
  const [known, read] = [before, next] as (ReadonlySet<string> | undefined)[];
  return known && read && known.size === read.size && [...read].every((pubkey) => known.has(pubkey)) ? known : next;
}
