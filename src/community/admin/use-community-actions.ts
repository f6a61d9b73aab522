import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useRemoveFromRail } from '#src/core/config/use-remove-from-rail.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import type { Community } from '#src/community/protocol/types.ts';
import type { CommunityRemoval } from '#src/community/sync/list/types.ts';
import { useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import { useCommunityListActions } from '#src/community/sync/list/use-community-list-actions.ts';
import { dropCommunity, leaveCommunity } from './leave-community.ts';

const NOT_READY = { id: 'useCommunityActions.notReady', defaultMessage: 'Not ready.' };

/** Changes to a joined community. Each rejects with a message for the user. */
export function useCommunityActions(community: Community | undefined) {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const entry = useCommunityListEntry(community?.idHex);
  const { mutateAsync: changeList } = useCommunityListActions();
  const removeFromRail = useRemoveFromRail();
  const access = { pool, queryClient, changeList, removeFromRail };
  const leave = useMutation({
    networkMode: 'always',
    mutationFn: async () => {
      if (!user || !community) throw new Error(translate(NOT_READY));
      await leaveCommunity({ ...access, user }, community, entry?.added_at);
    },
  });
  return {
    leave: leave.mutateAsync,
    isLeaving: leave.isPending,
    /**
     * Removes a community that the user is no longer a member of, as of `removedAt` or now. Other members aren't
     * informed.
     */
    drop: async (removedAt?: number, removedBy?: CommunityRemoval): Promise<void> => {
      if (!user || !community) return;
      await dropCommunity({ ...access, user }, community.idHex, entry?.added_at ?? 0, removedAt, removedBy);
    },
  };
}
