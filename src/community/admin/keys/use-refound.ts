import { useIsMutating, useMutation } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { refoundMutationKey, rescueMutationKey } from '#src/core/names/upkeep-query-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { foldControlFromStore } from '#src/community/sync/control/fold-control.ts';
import { communityNow } from '#src/community/sync/rekey/community-now.ts';
import { isRefoundOwed, refoundCommunity } from '#src/community/sync/rekey/refound-community.ts';
import { refoundJournalReady } from '#src/community/sync/rekey/refound-journal.ts';
import { REKEY_TEXTS } from '#src/community/sync/rekey/rekey-texts.ts';
import { rescueMembers } from '#src/community/sync/rekey/rescue-members.ts';
import type { RefoundRequest } from '#src/community/sync/rekey/types.ts';
import { useKeyAccess } from './use-key-access.ts';

const TEXTS = messageDescriptorMap({
  resumed: { id: 'useRekey.resumed.title', defaultMessage: 'Key rotation completed' },
  resumedHint: {
    id: 'useRekey.resumed.description',
    defaultMessage: 'An earlier key rotation that was interrupted has now finished.',
  },
  resumeFailed: { id: 'useRekey.resumeFailed.title', defaultMessage: 'An earlier key rotation is still unfinished' },
});

/** Founding anew and bringing members back never run at the same time. */
const scopeOf = (community: Community | undefined) => ({ id: `tavrine-refound:${community?.idHex ?? ''}` });

/** Gives the community a new root. Fails with a text for the person. */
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

/** Finishes by itself what this device has begun and not ended. */
export function useResumeRefound(community: Community | undefined): void {
  const access = useKeyAccess();
  const { canRefound, refound } = useRefound(community);
  const isBusy = useIsMutating({ mutationKey: refoundMutationKey(community?.idHex ?? null) }) > 0;
  /** The root for which it was tried. */
  const tried = useRef<Uint8Array>(undefined);

  const resume = useEffectEvent(async () => {
    await refoundJournalReady();
    if (!access || !community || tried.current === community.root) return;
    if (!isRefoundOwed(access.user.pubkey, community)) return;
    tried.current = community.root;
    try {
      const isDone = await refound({ keep: [], exclude: [], resumeOnly: true });
      if (isDone) toast({ title: translate(TEXTS.resumed), description: translate(TEXTS.resumedHint) });
    } catch (error) {
      toastFailure(translate(TEXTS.resumeFailed), error);
    }
  });
  useEffect(() => {
    if (canRefound && !isBusy) void resume();
  }, [canRefound, isBusy, community]);
}

/** Brings back members who were left behind. */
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
