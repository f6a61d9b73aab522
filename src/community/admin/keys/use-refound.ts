import { useMutation } from '@tanstack/react-query';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { foldControlFromStore } from '#src/community/sync/control/fold-control.ts';
import { communityNow } from '#src/community/sync/rekey/community-now.ts';
import { refoundCommunity } from '#src/community/sync/rekey/refound-community.ts';
import { REKEY_TEXTS } from '#src/community/sync/rekey/rekey-texts.ts';
import { rescueMembers } from '#src/community/sync/rekey/rescue-members.ts';
import type { RefoundRequest } from '#src/community/sync/rekey/types.ts';
import { useKeyAccess } from './use-key-access.ts';

/** Marks a community whose root is being replaced. */
const refoundMutationKey = (communityId: string | null) => ['tavrine-refound', communityId] as const;
const rescueMutationKey = (communityId: string | null) => ['tavrine-rescue', communityId] as const;

/** Replacing the root and restoring members never run concurrently. */
const scopeOf = (community: Community | undefined) => ({ id: `tavrine-refound:${community?.idHex ?? ''}` });

/** Gives the community a new root. Rejects with a message for the user. */
export function useRefound(community: Community | undefined) {
  const access = useKeyAccess();
  const { isPending, mutateAsync } = useMutation({
    mutationKey: refoundMutationKey(community?.idHex ?? null),
    scope: scopeOf(community),
    networkMode: 'always',
    mutationFn: async (request: RefoundRequest) => {
      if (!access || !community) throw new Error(translate(REKEY_TEXTS.notReady));
      return refoundCommunity(access, community, request);
    },
  });
  return { refound: mutateAsync, isRefounding: isPending, canRefound: access?.user.signer.nip44 !== undefined };
}

/** Restores members who didn't get the new keys. */
export function useRescue(community: Community | undefined) {
  const access = useKeyAccess();
  const { isPending, mutateAsync } = useMutation({
    mutationKey: rescueMutationKey(community?.idHex ?? null),
    scope: scopeOf(community),
    networkMode: 'always',
    mutationFn: async ({ targets }: { readonly targets: readonly Pubkey[] }) => {
      if (!access || !community) throw new Error(translate(REKEY_TEXTS.notReady));
      const current = communityNow(access, community.idHex) ?? community;
      return rescueMembers(access, current, await foldControlFromStore(current), targets);
    },
  });
  return { rescue: mutateAsync, isRescuing: isPending };
}
