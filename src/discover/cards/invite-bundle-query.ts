import { queryOptions, type QueryClient } from '@tanstack/react-query';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { cachedInviteBundle } from '#src/community/admin/join/bundle-heads.ts';
import { openInvite } from '#src/community/admin/join/open-invite.ts';
import type { ParsedInviteLink } from '#src/community/protocol/invites/types.ts';

const STALE_MS = 300_000;

/** Opens a listed link, for its card and for prefetching. The link's relays don't learn who is asking. */
export function inviteBundleQuery(
  pool: Pick<RelayPool, 'asGuest'>,
  queryClient: QueryClient,
  link: ParsedInviteLink | undefined,
) {
  const queryKey = ['discover', 'invite-bundle', link?.linkSigner] as const;
  return queryOptions({
    queryKey,
    enabled: link !== undefined,
    queryFn: async () => {
      if (!link) throw new Error('There is no link to open');
      const known = queryClient.getQueryData(queryKey) ? null : await cachedInviteBundle(link);
      if (known) queryClient.setQueryData(queryKey, known, { updatedAt: 0 });
      return openInvite(pool.asGuest, link, link.bootstrapRelays, {
        onSecondHop: (later) => {
          // The device now knows that the link is revoked, so opening it again fails.
          if ('revoked' in later) void queryClient.invalidateQueries({ queryKey });
          else queryClient.setQueryData(queryKey, later.bundle);
        },
      });
    },
    staleTime: STALE_MS,
    retry: false,
  });
}
