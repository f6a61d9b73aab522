import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { useCommunityBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { CONFIGURED_COMMUNITY_ID, isConfiguredCommunity } from '#src/core/config/build-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { tavrineInviteReadKey } from '#src/core/names/room-keys.ts';
import { INVITE_WRAP_SCOPE } from '#src/core/names/wire-scopes.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { useCommunity, usePendingJoins } from '#src/community/sync/list/use-communities.ts';
import { useCommunityList } from '#src/community/sync/list/use-community-list.ts';
import { useStranded } from '#src/community/sync/rekey/use-stranded.ts';
import { useCatchUpJudgements } from './catch-up-judgements.ts';
import { type DirectInvite, foldDirectInvites, groupInviteInbox, type InviteInbox } from './direct-invites.ts';
import { catchUpNeedsUser } from './judge-catch-up.ts';
import { loadReceivedInvites } from './received-invites.ts';

/** The invites that others have sent to an account. */
const directInvitesKey = (pubkey = '') => ['tavrine', 'direct-invites', pubkey] as const;

/** Refetches, because invites can expire while the page is open. */
const REFETCH_MS = 300_000;

/**
 * The stored invites to this deployment's community. A service in `layout` fetches new ones. Empty until the account's
 * communities are known.
 */
export function useDirectInvites(): readonly DirectInvite[] {
  const { user } = useCurrentUser();
  const queryClient = useQueryClient();
  const isBlocked = useCommunityBlockedPredicate();
  const { data: communities } = useCommunityList();
  const isStranded = useStranded(useCommunity(CONFIGURED_COMMUNITY_ID));
  const joining = usePendingJoins();
  const { isKnown } = useKnownPeers();
  const { mutedPubkeys: mutedSenders } = useMuteList();
  const queryKey = directInvitesKey(user?.pubkey);
  const { data: received = [] } = useQuery({
    queryKey,
    queryFn: ({ signal }) => (user ? loadReceivedInvites(user.pubkey, { signal }) : []),
    enabled: user?.signer.nip44 !== undefined,
    staleTime: REFETCH_MS,
    refetchInterval: REFETCH_MS,
    networkMode: 'always',
  });
  useWireScopes((scopes) => {
    if (scopes.has(INVITE_WRAP_SCOPE)) void queryClient.invalidateQueries({ queryKey });
  });
  if (!communities || communities.decryptFailed) return [];
  const account = { isKnownSender: (pubkey: Pubkey) => isKnown(pubkey, false), isStranded, mutedSenders };
  const isJoining = (communityId: string) => joining.some(({ community_id }) => community_id === communityId);
  return foldDirectInvites(received, communities.list, account).filter(
    ({ catchUp, communityId }) =>
      isConfiguredCommunity(communityId) && !isBlocked(communityId) && (catchUp || !isJoining(communityId)),
  );
}

/** The invites as displayed, with those from strangers listed separately. */
export function useInviteInbox(): InviteInbox {
  const invites = useDirectInvites();
  const { getLastRead } = useReadState();
  const judgements = useCatchUpJudgements();
  return groupInviteInbox(invites, {
    lastReadSecs: getLastRead(tavrineInviteReadKey),
    showCatchUp: (wrapId) => catchUpNeedsUser(judgements.get(wrapId)?.verdict),
  });
}
