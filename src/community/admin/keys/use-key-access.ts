import { useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';
import { takeOverDeviceCopy } from '#src/community/sync/list/follow-device-copy.ts';
import type { CommunityListQueryData } from '#src/community/sync/list/types.ts';
import { useCommunityListActions } from '#src/community/sync/list/use-community-list-actions.ts';
import { useListAccess } from '#src/community/sync/list/use-list-access.ts';
import type { RefoundAccess } from '#src/community/sync/rekey/types.ts';
import { moveApplyForm } from '../apply/move-apply-form.ts';
import { loadGuestbookMembers } from '../guestbook/guestbook-members.ts';
import { renewInviteLinks } from '../invites/renew-invite-links.ts';
import { ownInviteLinks } from '../invites/revoke-invite-links.ts';

/** What key changes need; `undefined` without a login. */
export function useKeyAccess(): RefoundAccess | undefined {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const { mutateAsync: changeList } = useCommunityListActions();
  const openList = useListAccess();
  if (!user) return undefined;
  return {
    pool,
    user,
    secrets: secretKv(getLocalDb().kv),
    entryNow: (idHex) =>
      queryClient
        .getQueryData<CommunityListQueryData>(communityListKey(user.pubkey))
        ?.list.entries.find(({ community_id }) => community_id === idHex),
    // A copy that can't be decrypted now isn't newer than what this page shows.
    readList: () => takeOverDeviceCopy(queryClient, user.pubkey).catch(() => {}),
    changeList,
    hasInviteLinks: async (community) => (await ownInviteLinks({ ...(await openList()), community })).length > 0,
    renewInviteLinks: async (community, severedEpoch) =>
      renewInviteLinks({ ...(await openList()), community }, severedEpoch),
    moveApplyForm: (community) => moveApplyForm(pool, community, user),
    loadMembers: loadGuestbookMembers,
  };
}
