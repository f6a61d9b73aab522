import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { entryFromInviteBundle } from '#src/community/admin/join/invite-entry.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { peekCommunityControl, readStoredPeek, summarizeChannels, type ControlPeek } from './control-peek.ts';
import { useSeenOnce } from './use-seen-once.ts';
import type { ListedCommunity } from './use-listed-community.ts';

const STALE_MS = 600_000;

const communities = new WeakMap<InviteBundle, { readonly community: Community | undefined }>();

/** The community, as far as this invite can read it. */
export function communityOfBundle(bundle: InviteBundle): Community | undefined {
  const known = communities.get(bundle) ?? { community: communityFromEntry(entryFromInviteBundle(bundle)) };
  communities.set(bundle, known);
  return known.community;
}

/**
 * The channels of a listed community. Members already know them. For others, they are read when the card gets near the
 * screen. Undefined until known.
 */
export function useListedChannels(
  linkSigner: string,
  { bundle, isJoined, state }: ListedCommunity,
  card: Element | null,
): ControlPeek | undefined {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const isSeen = useSeenOnce(card);
  // By link, because any link can name this community.
  const queryKey = ['discover', 'control-peek', linkSigner] as const;
  const { data } = useQuery({
    queryKey,
    queryFn: async ({ signal }) => {
      const community = communityOfBundle(bundle);
      const known = queryClient.getQueryData(queryKey) ? undefined : await readStoredPeek(bundle.community_id);
      if (known) queryClient.setQueryData<ControlPeek | null>(queryKey, known, { updatedAt: 0 });
      return community ? peekCommunityControl(nostr.asGuest, community, signal) : null;
    },
    enabled: isSeen && !isJoined,
    staleTime: STALE_MS,
    retry: false,
  });
  if (isJoined) return state && summarizeChannels(state.channels.values());
  return data ?? undefined;
}
