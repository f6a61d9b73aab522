import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { invalidateControlQuery } from '#src/community/sync/control/control-rumors.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { catchUp } from '../catch-up.ts';
import { EDIT_TEXTS } from '../roles/edits/run-edit.ts';
import { type MetadataChange, updateCommunityMetadata } from './update-community-metadata.ts';

/** A community's metadata, and a mutation to change it. */
export function useCommunityMetadata(community: Community | undefined) {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const { data: state } = useControlState(community);
  const update = useMutation({
    networkMode: 'always',
    mutationFn: async (change: MetadataChange) => {
      if (!user || !community) throw new Error(translate(EDIT_TEXTS.notReady));
      await catchUp({ community, pool });
      await updateCommunityMetadata({ pool, user, community }, change);
      await invalidateControlQuery(queryClient, community.idHex);
    },
  });
  return { metadata: state?.metadata, updateMetadata: update.mutateAsync, isUpdating: update.isPending };
}
