import { useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import { NOT_READY } from '#src/community/admin/community-access.ts';
import { type GuestbookQuery, useGuestbook } from '#src/community/admin/guestbook/use-guestbook.ts';
import { withStaff } from '#src/community/admin/presence/with-staff.ts';
import { storedAppDataKey, useAppData } from '#src/community/features/app-data/use-app-data.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import { currentMembers } from '#src/community/protocol/guestbook/latest-guestbook-states.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { foldOnce } from '#src/community/view/fold-once.ts';
import type { AreasCatalog } from '../catalog/types.ts';
import { type KnownAreas, useAreasCatalog } from '../catalog/use-areas-catalog.ts';
import { changeFacets } from './change-facets.ts';
import { latestFacetEntries, statedFacets } from './facet-entries.ts';
import { foldMemberFacets } from './fold-facets.ts';
import { type FacetChange, type MemberFacets, NO_FACETS } from './member-facets.ts';

export interface MemberAreas extends KnownAreas {
  /** Whether loading has finished, successfully or not. */
  readonly isReady: boolean;
  /** Whether a relay was read completely, so that missing entries really don't exist. */
  readonly isReached: boolean;
  readonly facetsOf: (member: Pubkey) => MemberFacets | undefined;
  /** The signed-in member's choices, including areas that are no longer offered. */
  readonly mine: MemberFacets;
  readonly save: (change: FacetChange) => Promise<void>;
}

/** A community's areas and its members' choices. With `isAwaited`, relays are queried immediately. */
export function useMemberAreas(community: Community | undefined, isAwaited = false): MemberAreas {
  const { nostr: pool } = useNostr();
  const { user } = useCurrentUser();
  const queryClient = useQueryClient();
  const { data: control } = useControlState(community, false);
  const { coalesced, refound } = useGuestbook(community, { poll: false });
  const { entries, failures, isLoading, isReady } = useAppData(community, APP_DATA.facets, isAwaited);
  const areas = useAreasCatalog(control?.metadata);
  const { catalog } = areas;
  const all = community && control && foldAll(entries, community, control, catalog, coalesced, refound);
  return {
    ...areas,
    isReady: control !== undefined && areas.isLoaded && isReady && !isLoading,
    isReached: community !== undefined && !isLoading && failures < community.relays.length,
    facetsOf: (member) => all?.get(member),
    mine: community && user ? foldOwn(entries, community, user.pubkey) : NO_FACETS,
    save: async (change) => {
      if (!community || !user) throw new Error(translate(NOT_READY));
      await changeFacets({ community, pool, user }, change);
      await queryClient.invalidateQueries({ queryKey: storedAppDataKey(community.idHex) });
    },
  };
}

const foldAll = foldOnce(
  (
    entries: readonly PlainRumor[],
    community: Community,
    control: ControlState,
    catalog: AreasCatalog,
    coalesced: GuestbookQuery['coalesced'],
    refound: GuestbookQuery['refound'],
  ): ReadonlyMap<Pubkey, MemberFacets> => {
    const { banned, bannedAt, ownerHex, roster } = control;
    const joined = currentMembers(coalesced ?? new Map(), new Map(), banned, bannedAt, refound);
    const members = withStaff(joined, control, community.owner, undefined);
    return foldMemberFacets(entries, community.idHex, {
      catalog,
      isMember: (person) => members.has(person),
      canVerify: (person) => hasCommunityPermission(roster, person, ownerHex, PERMISSIONS.MANAGE_ROLES),
    });
  },
);

const foldOwn = foldOnce((entries: readonly PlainRumor[], { idHex }: Community, me: Pubkey): MemberFacets =>
  statedFacets(
    latestFacetEntries(
      entries.filter(({ author }) => author === me),
      idHex,
    ),
  ),
);
