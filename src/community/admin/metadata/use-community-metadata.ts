import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { invalidateControlQuery } from '#src/community/sync/control/control-rumors.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { EDIT_TEXTS } from '../roles/edits/run-edit.ts';
import { type CommunityMetadataPatch, updateCommunityMetadata } from './update-community-metadata.ts';

/** A community's name, look and settings. */
export function useCommunityMetadata(community: Community | undefined) {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const { data: state } = useControlState(community);
  const update = useMutation({
    networkMode: 'always',
    mutationFn: async (patch: CommunityMetadataPatch) => {
      if (!user || !community) throw new Error(translate(EDIT_TEXTS.notReady));
      await updateCommunityMetadata({ pool, user, community }, patch);
      await invalidateControlQuery(queryClient, community.idHex);
    },
  });
  return { metadata: state?.metadata, updateMetadata: update.mutateAsync, isUpdating: update.isPending };
}
