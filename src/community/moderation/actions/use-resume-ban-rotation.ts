import { useIsMutating, useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { banMutationKey, refoundMutationKey } from '#src/core/names/upkeep-query-keys.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRefound } from '#src/community/admin/keys/use-refound.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { invalidateControlQuery } from '#src/community/sync/control/control-rumors.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { MODERATION_TEXTS } from './moderation-access.ts';
import { resumeBanRotation } from './rotate-keys.ts';

/** Finishes a ban that this device began: the page closed, or the keys could not be changed then. */
export function useResumeBanRotation(community: Community | undefined): void {
  const { user } = useCurrentUser();
  const queryClient = useQueryClient();
  const { data: state } = useControlState(community, false);
  const { canRefound, refound } = useRefound(community);
  const idHex = community?.idHex ?? null;
  const refoundings = useIsMutating({ mutationKey: refoundMutationKey(idHex) });
  // A ban under way changes the keys itself.
  const bans = useIsMutating({ mutationKey: banMutationKey(idHex) });
  const isBusy = refoundings + bans > 0;
  /** Once for each time that the community is opened: what fails now would fail again. */
  const isHandled = useRef(false);

  useEffect(() => {
    if (!user || !community || !state || !canRefound || isBusy || isHandled.current) return;
    isHandled.current = true;
    const resume = async () => {
      const outcome = await resumeBanRotation({ community, user, keys: { refound } }, state);
      if (outcome === 'none') isHandled.current = false;
      if (outcome !== 'finished') return;
      await invalidateControlQuery(queryClient, community.idHex);
      toast({
        title: translate(MODERATION_TEXTS.rotationCompletedTitle),
        description: translate(MODERATION_TEXTS.rotationCompleted),
      });
    };
    resume().catch(() => {}); // The note stays for the next time.
  }, [user, community, state, canRefound, refound, isBusy, queryClient]);
}
