import { useMutation } from '@tanstack/react-query';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { isInviteBundleExpired } from '#src/community/protocol/invites/validate-invite-bundle.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import { useCommunityListActions } from '#src/community/sync/list/use-community-list-actions.ts';
import type { CommunityListEntry } from '#src/community/sync/list/types.ts';
import { joinByBundle, type JoinAccess, type JoinResult } from '../../join/join-from-invite.ts';
import { checkNotBlocked, checkNotDissolved } from '../../join/pre-join-checks.ts';
import { useJoinAccess } from '../../join/use-create-and-join.ts';
import { getCatchUpJudgement } from './catch-up-judgements.ts';
import type { DirectInvite } from './direct-invites.ts';
import { catchUpNeedsUser } from './judge-catch-up.ts';

const TEXTS = messageDescriptorMap({
  signInToAccept: { id: 'useDirectInvites.signInToAccept', defaultMessage: 'Sign in to accept an invite.' },
  expired: { id: 'useDirectInvites.expired', defaultMessage: 'This invite has expired.' },
  catchUpRefused: {
    id: 'useDirectInvites.catchUpRefused',
    defaultMessage: "These channel keys can't be accepted.",
  },
});

/**
 * Joins the community or, if the account is already a member, takes the offered keys. Rejects with a message for the
 * user.
 */
export function useAcceptDirectInvite(communityId: string) {
  const access = useJoinAccess();
  const entry = useCommunityListEntry(communityId);
  return useMutation({
    networkMode: 'always',
    mutationFn: (invite: DirectInvite) => acceptDirectInvite(access, invite, entry),
  });
}

/** Hides all invites to the community received so far. */
export function useDeclineDirectInvite() {
  const { mutateAsync: changeList } = useCommunityListActions();
  return useMutation({
    networkMode: 'always',
    mutationFn: ({ communityId, receivedAt }: Pick<DirectInvite, 'communityId' | 'receivedAt'>) => {
      // Invites are dated in whole seconds, and another one may follow within the same second.
      const removedAt = Math.max(receivedAt * 1000, nowSeconds() * 1000 - 1);
      return changeList({ type: 'remove', communityId, removedAt, unlessJoined: true });
    },
  });
}

/** `held`: the community's entry in the account's list, if channel keys are offered to a member. */
export async function acceptDirectInvite(
  access: JoinAccess,
  invite: DirectInvite,
  held: CommunityListEntry | undefined,
): Promise<JoinResult> {
  const { bundle, catchUp, communityId, name, sender, wrapId } = invite;
  if (!access.user) throw new Error(translate(TEXTS.signInToAccept));
  if (isInviteBundleExpired(bundle, nowMs())) throw new Error(translate(TEXTS.expired));
  // The guestbook states who invited the newcomer. Only the signed seal proves that, not the bundle.
  if (!catchUp) return joinByBundle(access, { ...bundle, creator_npub: sender });
  const judgement = getCatchUpJudgement(wrapId);
  if (!held || !judgement || !catchUpNeedsUser(judgement.verdict)) throw new Error(translate(TEXTS.catchUpRefused));
  await checkNotBlocked(access.pool, communityId);
  await takeChannelKeys(access, invite, held, judgement.channelIds);
  return { communityId, name };
}

/**
 * Saves the offered keys of these channels for all of the account's devices and ignores the rest of the invite.
 * Resolves to the channels' names.
 */
export async function takeChannelKeys(
  { changeList, pool }: Pick<JoinAccess, 'changeList' | 'pool'>,
  { bundle, communityId }: DirectInvite,
  { current: { owner, relays } }: CommunityListEntry,
  channelIds: readonly Hex64[],
): Promise<string[]> {
  // The relays in the invite were chosen by its sender, and the user hasn't agreed to connect to them.
  await checkNotDissolved(pool, { community_id: communityId, owner, relays });
  const channels = bundle.channels
    .filter(({ id }) => channelIds.includes(id.toLowerCase()))
    .map(({ epoch, id, key, name }) => ({ id: id.toLowerCase(), key, epoch, name }));
  await changeList({ type: 'refresh-channels', communityId, channels, upsert: true });
  return channels.map(({ name }) => name);
}
