import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import type { AreasCatalog } from '../catalog/types.ts';
import { latestFacetEntries, statedFacets } from './facet-entries.ts';
import type { MemberFacets } from './member-facets.ts';

export interface FacetRules {
  readonly catalog: AreasCatalog;
  readonly isMember: (person: Pubkey) => boolean;
  /** Whether this person may confirm what others know. */
  readonly canVerify: (person: Pubkey) => boolean;
}

/** The choices to show in members' profiles. Excludes areas that are no longer offered. */
export function foldMemberFacets(
  rumors: readonly PlainRumor[],
  communityId: CommunityId,
  { canVerify, catalog, isMember }: FacetRules,
): ReadonlyMap<Pubkey, MemberFacets> {
  const latest = latestFacetEntries(rumors, communityId).filter(({ facet, isSet }) => {
    if (!isSet || facet.rel === 'about') return isSet;
    const area = catalog.byId.get(facet.areaId);
    const needsCompetence = facet.rel === 'competence' || facet.rel === 'verified';
    return area !== undefined && (area.competence || !needsCompetence);
  });
  const verified = new Map<Pubkey, Set<string>>();
  for (const { author, facet } of latest) {
    if (facet.rel !== 'verified' || !facet.subject || !canVerify(author) || !isMember(facet.subject)) continue;
    verified.set(facet.subject, (verified.get(facet.subject) ?? new Set()).add(facet.areaId));
  }
  const own = groupBy(
    latest.filter(({ author, facet }) => facet.rel !== 'verified' && isMember(author)),
    ({ author }) => author,
  );
  return new Map(
    [...new Set([...own.keys(), ...verified.keys()])].map((member) => [
      member,
      { ...statedFacets(own.get(member) ?? []), verified: verified.get(member) ?? new Set() },
    ]),
  );
}
