// What a member has stated about themselves, and the functions to change it.
import type { AboutField, AreaCategory, AreaState, CatalogArea, Placement } from '../catalog/types.ts';

export interface MemberFacets {
  /** Ids of areas, as in the next two sets. */
  readonly interest: ReadonlySet<string>;
  readonly competence: ReadonlySet<string>;
  /** Areas that staff have confirmed the member knows. */
  readonly verified: ReadonlySet<string>;
  /** The chosen state of an area, by the area's id. */
  readonly states: ReadonlyMap<string, string>;
  /** One of the fixed values, or the `aboutValue` of an area. */
  readonly gender?: string | undefined;
  readonly age?: string | undefined;
}

export const GENDERS = ['m', 'f'] as const;
export const AGE_BANDS = ['13-15', '16-18', '19-23', '24-29', '30-39', '40-49', '50+'] as const;
export const ABOUT_VALUES: Readonly<Record<AboutField, readonly string[]>> = { gender: GENDERS, age: AGE_BANDS };

export const NO_FACETS: MemberFacets = {
  interest: new Set(),
  competence: new Set(),
  verified: new Set(),
  states: new Map(),
};

/** Whether the member has stated anything. Confirmations by others don't count. */
export const hasAnyFacet = ({ age, competence, gender, interest, states }: MemberFacets): boolean =>
  interest.size + competence.size + states.size > 0 || gender !== undefined || age !== undefined;

export const isChosen = ({ competence, interest }: MemberFacets, areaId: string): boolean =>
  interest.has(areaId) || competence.has(areaId);

const withItem = (items: ReadonlySet<string>, id: string): ReadonlySet<string> => new Set([...items, id]);
const withoutItem = (items: ReadonlySet<string>, id: string): ReadonlySet<string> =>
  new Set([...items].filter((item) => item !== id));

export function toggleInterest(facets: MemberFacets, areaId: string): MemberFacets {
  const { competence, interest } = facets;
  return isChosen(facets, areaId)
    ? { ...facets, interest: withoutItem(interest, areaId), competence: withoutItem(competence, areaId) }
    : { ...facets, interest: withItem(interest, areaId) };
}

export function toggleCompetence(facets: MemberFacets, areaId: string): MemberFacets {
  const { competence, interest } = facets;
  return competence.has(areaId)
    ? { ...facets, competence: withoutItem(competence, areaId) }
    : { ...facets, competence: withItem(competence, areaId), interest: withItem(interest, areaId) };
}

/** Cycles through: spoken, being learned, not selected. */
export function cycleLanguage(facets: MemberFacets, areaId: string): MemberFacets {
  const { competence, interest } = facets;
  if (competence.has(areaId)) {
    return { ...facets, competence: withoutItem(competence, areaId), interest: withItem(interest, areaId) };
  }
  return interest.has(areaId)
    ? { ...facets, interest: withoutItem(interest, areaId) }
    : { ...facets, competence: withItem(competence, areaId) };
}

/** Members who chose the area before the community had states get the state with the matching `legacyRel`. */
export function areaStateOf(
  facets: MemberFacets,
  { aboutValue, id }: CatalogArea,
  { aboutField, states }: AreaCategory,
): AreaState | undefined {
  if (aboutField) return aboutValue !== undefined && facets[aboutField] === aboutValue ? states[0] : undefined;
  const chosen = facets.states.get(id);
  if (chosen !== undefined) return states.find((state) => state.id === chosen);
  const former = (facets.competence.has(id) && 'competence') || (facets.interest.has(id) && 'interest');
  return former ? states.find(({ legacyRel }) => legacyRel === former) : undefined;
}

/** Also works for categories of genders or ages, which have no states. */
export const isInCategory = (facets: MemberFacets, area: CatalogArea, category: AreaCategory): boolean =>
  category.aboutField
    ? area.aboutValue !== undefined && facets[category.aboutField] === area.aboutValue
    : areaStateOf(facets, area, category) !== undefined || facets.competence.has(area.id);

/** Selects the next state, or none after the last one. */
export function cycleAreaState(facets: MemberFacets, area: CatalogArea, category: AreaCategory): MemberFacets {
  const { aboutField, states } = category;
  const { aboutValue, id } = area;
  if (aboutField) return { ...facets, [aboutField]: facets[aboutField] === aboutValue ? undefined : aboutValue };
  const current = areaStateOf(facets, area, category);
  const next = states[current ? states.indexOf(current) + 1 : 0];
  const bare: MemberFacets = {
    ...facets,
    interest: withoutItem(facets.interest, id),
    competence: withoutItem(facets.competence, id),
    states: new Map([...facets.states].filter(([areaId]) => areaId !== id)),
  };
  if (!next) return bare;
  if (next.legacyRel) return { ...bare, [next.legacyRel]: withItem(bare[next.legacyRel], id) };
  return { ...bare, states: new Map([...bare.states, [id, next.id]]) };
}

/** The section of the member's profile that shows the area. */
export function areaPlacementOf(facets: MemberFacets, area: CatalogArea, category: AreaCategory): Placement {
  const isKnown = facets.competence.has(area.id) || facets.verified.has(area.id);
  if (category.competence && isKnown) return 'competencies';
  return areaStateOf(facets, area, category)?.placement ?? 'hidden';
}

export interface FacetChange {
  /** The choices before the change. */
  readonly was: MemberFacets;
  readonly own: MemberFacets;
}

/** Applies the changes made here to the latest choices, which another device may have changed. */
export function applyFacetChange({ own, was }: FacetChange, now: MemberFacets): MemberFacets {
  const joinSets = (name: 'interest' | 'competence') =>
    new Set([
      ...[...now[name]].filter((id) => own[name].has(id) || !was[name].has(id)),
      ...[...own[name]].filter((id) => !was[name].has(id)),
    ]);
  const states = new Map(now.states);
  for (const id of new Set([...was.states.keys(), ...own.states.keys()])) {
    const state = own.states.get(id);
    if (state === was.states.get(id)) continue;
    if (state === undefined) states.delete(id);
    else states.set(id, state);
  }
  return {
    interest: joinSets('interest'),
    competence: joinSets('competence'),
    verified: now.verified,
    states,
    gender: own.gender === was.gender ? now.gender : own.gender,
    age: own.age === was.age ? now.age : own.age,
  };
}
