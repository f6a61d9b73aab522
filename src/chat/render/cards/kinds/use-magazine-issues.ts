import { useQuery } from '@tanstack/react-query';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { compareIssuesNewestFirst, MAGAZINE_ISSUE_KIND, magazineAddress } from './publication.ts';

const magazineIssuesKey = (pubkey: string, identifier: string) => ['magazine-issues', pubkey, identifier] as const;

const TIMEOUT_MS = 5_000;

/** The issues that the magazine's own author has published, newest first. */
export function useMagazineIssues(pubkey: string, identifier: string, enabled = true) {
  const { nostr } = useNostr();
  return useQuery({
    queryKey: magazineIssuesKey(pubkey, identifier),
    enabled,
    staleTime: 300_000,
    retry: false,
    queryFn: async ({ signal }) => {
      const filter = {
        kinds: [MAGAZINE_ISSUE_KIND],
        authors: [pubkey],
        '#a': [magazineAddress(pubkey, identifier)],
        limit: 50,
      };
      const issues = await nostr.query([filter], {
        signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
      });
      return issues.filter((issue) => issue.pubkey === pubkey).toSorted(compareIssuesNewestFirst);
    },
  });
}
