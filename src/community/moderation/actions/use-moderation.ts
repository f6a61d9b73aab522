import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { guestbookQueryKey } from '#src/core/names/query-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import { useGuestbook } from '#src/community/admin/guestbook/use-guestbook.ts';
import { useChannelRekey } from '#src/community/admin/keys/use-channel-rekey.ts';
import { useRefound } from '#src/community/admin/keys/use-refound.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { invalidateControlQuery } from '#src/community/sync/control/control-rumors.ts';
import { useCommunityDissolved } from '#src/community/sync/control/use-community-dissolved.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { banMembers, type BanRequest, unbanMember } from './ban-members.ts';
import { kickMembers, type KickRequest } from './kick-members.ts';
import { mayBan, mayKick, MODERATION_TEXTS, type ModerationAccess } from './moderation-access.ts';
import { mayRotateKeys, rotateKeys } from './rotate-keys.ts';

/** Marks a community in which members are being banned. */
const banMutationKey = (communityId: string | null) => ['tavrine-ban', communityId] as const;

type MemberBanRequest = Omit<BanRequest, 'targets'> & { readonly target: Pubkey };

const NOBODY: ReadonlySet<Pubkey> = new Set();

/**
 * Bans, kicks and key changes. `members`: those who keep access when the keys change. Each function rejects with a
 * message for the user.
 */
export function useModeration(community: Community | undefined, members: readonly Pubkey[]) {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const { data: state } = useControlState(community);
  const { data: dissolvedAtMs } = useCommunityDissolved(community);
  const { coalesced, data } = useGuestbook(community);
  const { canRefound, refound } = useRefound(community);
  const { canSeverChannel, rekeyChannel } = useChannelRekey(community);

  const access = (): ModerationAccess => {
    if (!user || !community) throw new Error(translate(MODERATION_TEXTS.notReady));
    const keys = { ...(canRefound && { refound }), ...(canSeverChannel && { rekeyChannel }) };
    return { pool, user, community, members, guestbook: { coalesced, data }, keys, dissolvedAtMs };
  };
  const refresh = async () => {
    if (!community) return;
    // Not awaited, because it queries relays.
    void queryClient.invalidateQueries({ queryKey: guestbookQueryKey(community.idHex) });
    await invalidateControlQuery(queryClient, community.idHex);
  };
  const ban = useMutation({
    mutationKey: banMutationKey(community?.idHex ?? null),
    networkMode: 'always',
    mutationFn: async (request: BanRequest) => banMembers(access(), request),
    onSuccess: refresh,
  });
  const unban = useMutation({
    networkMode: 'always',
    mutationFn: async ({ target }: { readonly target: Pubkey }) => unbanMember(access(), target),
    onSuccess: refresh,
  });
  const kick = useMutation({
    networkMode: 'always',
    mutationFn: async (request: KickRequest) => kickMembers(access(), request),
    onSettled: refresh,
  });
  const rotation = useMutation({
    networkMode: 'always',
    mutationFn: async (request: Parameters<typeof rotateKeys>[1]) => rotateKeys(access(), request),
    onSuccess: refresh,
  });

  const may = (act: (state: ControlState, actor: Pubkey, target: Pubkey) => boolean) => (target: Pubkey) =>
    user !== undefined && state !== undefined && act(state, user.pubkey, target);
  return {
    banned: state?.banned ?? NOBODY,
    canRekey: canRefound,
    ban: ({ forceRotate, onPhase, target }: Pick<MemberBanRequest, 'forceRotate' | 'onPhase' | 'target'>) =>
      ban.mutateAsync({ targets: [target], forceRotate, onPhase }),
    banMany: ban.mutateAsync,
    isBanning: ban.isPending,
    unban: unban.mutateAsync,
    kick: async ({ target }: { readonly target: Pubkey }): Promise<void> => {
      await kick.mutateAsync({ targets: [target] });
    },
    kickMany: kick.mutateAsync,
    isKicking: kick.isPending,
    rotateKeys: rotation.mutateAsync,
    isRotatingKeys: rotation.isPending,
    canRotateKeys: canRefound && user !== undefined && state !== undefined && mayRotateKeys(state, user.pubkey),
    canBan: may(mayBan),
    canKick: may(mayKick),
  };
}
