import { useQuery } from '@tanstack/react-query';
import { GIT_INDEX_RELAY } from '#src/core/config/relays.ts';
import { GIT_REPOSITORY_KIND } from '#src/core/nostr/git-kinds.ts';
import { collectUntilEose } from '#src/core/relay/relay-set-query.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { byNewest, type GitRepository, newestRepositories } from '../model/git-repository.ts';

/** Repositories in the public index. */
const directoryKey = ['git', 'repository-directory', GIT_INDEX_RELAY] as const;

const MAX_REPOSITORIES = 1_000;
const TIMEOUT_MS = 10_000;
const STALE_MS = 300_000;
const MAX_MATCHES = 8;

/** The repositories that the index relay lists, newest first. */
export function useGitRepositoryDirectory() {
  const { nostr } = useNostr();
  return useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: directoryKey,
    queryFn: async ({ signal }) => {
      const limits = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
      const filter = { kinds: [GIT_REPOSITORY_KIND], limit: MAX_REPOSITORIES };
      const events = await collectUntilEose(nostr.asGuest.relay(GIT_INDEX_RELAY), [filter], { signal: limits });
      return [...newestRepositories(events).values()].filter(({ relays }) => relays.length > 0).toSorted(byNewest);
    },
    enabled: GIT_INDEX_RELAY !== '',
    staleTime: STALE_MS,
  });
}

/** The repositories that match the text, best match first; the newest ones without a text. */
export function rankRepositoryMatches(
  repositories: readonly GitRepository[],
  text: string,
  max = MAX_MATCHES,
): readonly GitRepository[] {
  const query = text.trim().toLowerCase();
  const scoreOf = ({ description = '', identifier, name }: GitRepository): number => {
    const names = [identifier.toLowerCase(), name.toLowerCase()];
    if (names.includes(query)) return 0;
    if (names.some((one) => one.startsWith(query))) return 1;
    if (names.some((one) => one.includes(query))) return 2;
    return description.toLowerCase().includes(query) ? 3 : Infinity;
  };
  const scored = repositories.map((repository) => ({ repository, score: query ? scoreOf(repository) : 0 }));
  return scored
    .filter(({ score }) => score < Infinity)
    .toSorted((a, b) => a.score - b.score || byNewest(a.repository, b.repository))
    .slice(0, max)
    .map(({ repository }) => repository);
}
