// Members who joined after this feature was introduced are asked for their interests, once per device.
import { deviceMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { newcomerAskedKey } from '#src/core/names/storage-keys.ts';
import { groupsForDirections } from '../catalog/catalog-queries.ts';
import type { AreasCatalog } from '../catalog/types.ts';
import { hasAnyFacet, isChosen, type MemberFacets } from '../facets/member-facets.ts';
import type { MemberAreas } from '../facets/use-member-areas.ts';
import { type FacetSection, offersChoice } from '../pickers/facet-sections.ts';

/** 15 November 2026, 0:00 UTC. */
const FIRST_ASKED_MS = 1_794_700_800_000;

export const wasAsked = (person: Pubkey, communityId: CommunityId): boolean =>
  readLocal(newcomerAskedKey(person, communityId)) !== null;

export const noteAsked = (person: Pubkey, communityId: CommunityId): void =>
  void writeLocal(newcomerAskedKey(person, communityId), String(deviceMs()));

export const isNewcomer = (joinedMs: number | undefined): boolean =>
  joinedMs !== undefined && joinedMs >= FIRST_ASKED_MS;

/** Members who have answered on another device aren't asked again. That requires a complete answer from a relay. */
export const isToBeAsked = ({
  catalog,
  isReached,
  isReady,
  mine,
}: Pick<MemberAreas, 'catalog' | 'isReached' | 'isReady' | 'mine'>): boolean =>
  isReady && isReached && catalog.areas.length > 0 && !hasAnyFacet(mine) && questionSteps(catalog, mine).length > 0;

/** The sections on each page of the dialog. Some depend on earlier choices. */
export function questionSteps(catalog: AreasCatalog, facets: MemberFacets): readonly (readonly FacetSection[])[] {
  const chosen = chosenDirections(catalog, facets);
  const hasDisciplines = groupsForDirections(catalog, chosen).length > 0;
  const steps: readonly (readonly FacetSection[])[] = catalog.categories?.map((category) => [category]) ?? [
    ['about'],
    ['direction'],
    hasDisciplines ? ['discipline'] : [],
    ['leisure', 'game', 'language'],
  ];
  return steps
    .map((step) => step.filter((section) => offersChoice(catalog, section)))
    .filter((step) => step.length > 0);
}

export const chosenDirections = ({ areas }: AreasCatalog, facets: MemberFacets): readonly string[] =>
  areas.flatMap(({ id, kind }) => (kind === 'direction' && isChosen(facets, id) ? id : []));
