import { useQueryClient } from '@tanstack/react-query';
import { bytesToHex } from '@noble/hashes/utils.js';
import { useEffect, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { COMMUNITY_LISTS_KEY } from '#src/core/names/query-keys.ts';
import { readGrant } from '#src/community/protocol/editions/edition-contents.ts';
import { entityIdsOf } from '#src/community/protocol/editions/entity-ids-of.ts';
import { linkOf } from '#src/community/protocol/editions/edition-link.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useCommunityListActions } from '#src/community/sync/list/use-community-list-actions.ts';
import { openStaffKeyWrap } from './wrap-staff-key.ts';

/** Takes over the control key from this account's new role, so that it can change the community's settings. */
export function useStaffKeyAdoption(community: Community | undefined): void {
  const { user } = useCurrentUser();
  const queryClient = useQueryClient();
  const { data: state } = useControlState(community, false);
  const { mutateAsync: changeList } = useCommunityListActions();
  /** Grants that have been processed, with their epochs. */
  const [seen] = useState(() => new Set<string>());
  const nip44 = user?.signer.nip44;
  const me = user?.pubkey;
  const lacksKey = community?.controlPk !== undefined && community.controlRoot === undefined;
  const grantEdition = community && me && state?.headEditions.get(entityIdsOf(community.id).grant(me));

  useEffect(() => {
    const wrap = grantEdition && readGrant(grantEdition)?.controlWrap;
    if (!lacksKey || !nip44 || !wrap) return undefined;
    const attempt = `${linkOf(grantEdition).id} ${community.rootEpoch}`;
    if (seen.has(attempt)) return undefined;
    seen.add(attempt);
    let isWanted = true;
    const adopt = async () => {
      const controlRoot = await openStaffKeyWrap(community, wrap, grantEdition.author, nip44);
      if (!isWanted) return;
      isWanted = false;
      if (!controlRoot) return;
      await changeList({
        type: 'set-control-root',
        communityId: community.idHex,
        epoch: Number(community.rootEpoch),
        controlRootHex: bytesToHex(controlRoot),
      });
      await queryClient.invalidateQueries({ queryKey: COMMUNITY_LISTS_KEY });
    };
    adopt().catch(() => seen.delete(attempt));
    return () => {
      // Lets the next effect start over.
      if (isWanted) seen.delete(attempt);
      isWanted = false;
    };
  }, [lacksKey, nip44, grantEdition, community, changeList, queryClient, seen]);
}
