import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { isCommunityBlocked } from '#src/core/blocklist/blocklist.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { InviteBundle, ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import { EMPTY_LIST, liveCommunityEntries } from '#src/community/sync/list/live-entries.ts';
import { addPendingJoin } from '#src/community/sync/list/pending-joins.ts';
import type { CommunityListQueryData } from '#src/community/sync/list/types.ts';
import { useCommunityListActions } from '#src/community/sync/list/use-community-list-actions.ts';
import { BlockedCommunityError } from './join-errors.ts';
import {
  entryOfNewcomer,
  joinFromInvite,
  type JoinAccess,
  type JoinResult,
  requireUsableRelays,
  requireUser,
} from './join-from-invite.ts';
import { checkLinkVouched } from './pre-join-checks.ts';
import { previewInvite, type PreviewOptions } from './preview-invite.ts';
import { settleJoin } from './settle-join.ts';

/** The preview of an invite link, with and without the user's confirmation. */
export const invitePreviewKey = (naddr: string, secret: string, isTrusted: boolean) =>
  ['invite-preview', naddr, secret, isTrusted] as const;

export interface JoinInput {
  readonly invite: ParsedInviteLink;
  /**
   * The preview that the user saw. If set, the community opens immediately and the join continues in the background.
   */
  readonly bundle?: InviteBundle;
  /** If set, any other community is rejected, and the join is awaited. */
  readonly expectedCommunityId?: string;
  /** Whether the user trusts the link's creator although no one has signed for the keys. */
  readonly isTrusted?: boolean;
}

/** The ways to join a community. Each rejects with a message for the user. */
export function useCreateAndJoin() {
  const access = useJoinAccess();
  const preview = useMutation({
    networkMode: 'always',
    mutationFn: ({ invite, ...options }: PreviewOptions & { readonly invite: ParsedInviteLink }) =>
      previewInvite(access, invite, options),
  });
  const join = useMutation({
    networkMode: 'always',
    mutationFn: (input: JoinInput) => joinOrBegin(access, input),
  });
  return {
    preview: preview.mutateAsync,
    isPreviewing: preview.isPending,
    join: join.mutateAsync,
    isJoining: join.isPending,
    settleJoin: (invite: ParsedInviteLink, communityId: string, name: string, isQuiet = false) =>
      void settleJoin(access, { invite, communityId, name, isQuiet }),
  };
}

export function useJoinAccess(): JoinAccess {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const appRelays = useSetting('appRelays');
  return {
    pool,
    user,
    queryClient: useQueryClient(),
    fallbackRelays: appRelays.length > 0 ? appRelays : DEFAULT_COMMUNITY_RELAYS,
    changeList: useCommunityListActions().mutateAsync,
  };
}

/** Resolves as soon as the community can be opened. */
export async function joinOrBegin(access: JoinAccess, input: JoinInput): Promise<JoinResult> {
  const { bundle, expectedCommunityId, invite, isTrusted = false } = input;
  const { pubkey } = requireUser(access.user);
  if (!bundle || expectedCommunityId !== undefined) {
    return joinFromInvite(access, { invite, expectedCommunityId, isTrusted });
  }
  const { community_id: communityId, name } = bundle;
  if (isCommunityBlocked(communityId)) throw new BlockedCommunityError();
  requireUsableRelays(bundle);
  // As a pending join, the link's keys would replace those of the list until the list has been loaded.
  const list = access.queryClient.getQueryData<CommunityListQueryData>(communityListKey(pubkey))?.list ?? EMPTY_LIST;
  const held = liveCommunityEntries(list).find(({ community_id }) => community_id === communityId);
  if (held) {
    const joining = joinFromInvite(access, { invite, expectedCommunityId: communityId, isTrusted });
    // Existing members can open the community right away. Only wait if the link has newer keys.
    if (bundle.root_epoch > held.current.root_epoch) return joining;
    joining.catch(() => {});
    return { communityId, name };
  }
  const left = list.tombstones.find(({ community_id }) => community_id === communityId);
  // The ban probably still applies, so wait for the result before reporting success.
  if (left?.removed_by === 'ban') {
    return joinFromInvite(access, { invite, expectedCommunityId: communityId, isTrusted });
  }
  const entry = entryOfNewcomer(access, bundle, invite);
  // After this, the user's messages are encrypted with these keys.
  const entries = isTrusted ? undefined : await checkLinkVouched(access.pool, entry, invite);
  await addPendingJoin(pubkey, entry);
  void settleJoin(access, { entries, invite, communityId, name });
  return { communityId, name };
}
