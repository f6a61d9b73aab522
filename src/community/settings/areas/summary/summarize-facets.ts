// Prepares a member's areas for their profile.
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { pickLocalizedText } from '#src/community/admin/metadata/localized-texts.ts';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import { areaName } from '../catalog/catalog-queries.ts';
import type { AreaCategory, AreasCatalog, CatalogArea } from '../catalog/types.ts';
import { areaPlacementOf, hasAnyFacet, type MemberFacets } from '../facets/member-facets.ts';
import { ageLabel, GENDER_NAMES } from '../pickers/about-values.ts';

export interface SummaryArea {
  readonly id: string;
  readonly name: string;
  readonly emoji?: string | undefined;
  readonly isKnown?: boolean;
  readonly isVerified?: boolean;
  readonly isLearning?: boolean;
}

/** Disciplines of a direction that the member has also selected. */
export interface SummaryGroup {
  readonly id: string;
  readonly label: string;
  readonly isKnown: boolean;
  readonly areas: readonly SummaryArea[];
}

export interface SummarySection {
  readonly id: string;
  readonly label: string;
  readonly isKnown: boolean;
  readonly isOpenAtFirst: boolean;
  readonly count: number;
  readonly areas: readonly SummaryArea[];
  readonly groups: readonly SummaryGroup[];
}

export interface FacetSummary {
  /** Gender and age. */
  readonly about: readonly string[];
  readonly sections: readonly SummarySection[];
}

/** Up to this number, items fit on a card. */
export const FEW = 6;

interface Reader {
  readonly locale: string;
  readonly formatMessage: (message: MessageDescriptor) => string;
}

/** `undefined` if there is nothing to show. */
export function summarizeFacets(facets: MemberFacets, catalog: AreasCatalog, reader: Reader): FacetSummary | undefined {
  if (!hasAnyFacet(facets) && facets.verified.size === 0) return undefined;
  const { categories } = catalog;
  const summary = categories
    ? {
        about: categories.flatMap((category) => aboutOfCategory(facets, catalog, category, reader)),
        sections: (['competencies', 'interests'] as const).flatMap((placement) =>
          categories.flatMap((category) => sectionsOfCategory(facets, catalog, category, placement, reader)),
        ),
      }
    : { about: fixedAbout(facets, reader), sections: sectionsOfKinds(facets, catalog, reader) };
  return summary.about.length + summary.sections.length > 0 ? summary : undefined;
}

const summaryArea = (area: CatalogArea, { verified }: MemberFacets, { locale }: Reader): SummaryArea => ({
  id: area.id,
  name: areaName(area, locale),
  emoji: area.emoji,
  isVerified: verified.has(area.id),
});

const section = (
  fields: Pick<SummarySection, 'id' | 'label' | 'areas'> & Partial<SummarySection>,
): readonly SummarySection[] => {
  const { areas, groups = [], isKnown = false } = fields;
  const count = groups.reduce((sum, group) => sum + group.areas.length + 1, areas.length);
  return count > 0 ? [{ isOpenAtFirst: count < FEW, ...fields, groups, isKnown, count }] : [];
};

function aboutOfCategory(
  facets: MemberFacets,
  { areas }: AreasCatalog,
  { aboutField, id }: AreaCategory,
  { locale }: Reader,
): string[] {
  const value = aboutField && facets[aboutField];
  const area = areas.find(({ aboutValue, category }) => value !== undefined && category === id && aboutValue === value);
  return area ? [[area.emoji, areaName(area, locale)].filter(Boolean).join(' ')] : [];
}

function sectionsOfCategory(
  facets: MemberFacets,
  catalog: AreasCatalog,
  category: AreaCategory,
  placement: 'competencies' | 'interests',
  reader: Reader,
): readonly SummarySection[] {
  if (category.aboutField) return [];
  const chosen = catalog.areas.filter(
    (area) => area.category === category.id && areaPlacementOf(facets, area, category) === placement,
  );
  const isKnown = placement === 'competencies';
  const sectionOf = (id: string, label: string, areas: readonly CatalogArea[]) =>
    section({
      id: `${placement} ${category.id} ${id}`,
      label,
      isKnown,
      areas: areas.map((area) => summaryArea(area, facets, reader)),
      isOpenAtFirst: isKnown || areas.length < FEW,
    });
  const parents = catalog.areas.filter(({ id }) => chosen.some(({ parent }) => parent === id));
  const isAlone = ({ id, parent }: CatalogArea) =>
    ![id, parent].some((one) => parents.some((above) => above.id === one));
  return [
    ...sectionOf('', pickLocalizedText(category.names, reader.locale), chosen.filter(isAlone)),
    ...parents.flatMap((above) =>
      sectionOf(
        above.id,
        areaName(above, reader.locale),
        chosen.filter(({ parent }) => parent === above.id),
      ),
    ),
  ];
}

function fixedAbout({ age, gender }: MemberFacets, { formatMessage }: Reader): string[] {
  const genderName = gender === 'm' || gender === 'f' ? formatMessage(GENDER_NAMES[gender]) : undefined;
  const isBand = age !== undefined && !/^[0-9a-f]{32}$/.test(age);
  return [genderName, isBand ? ageLabel(age) : undefined].filter((text) => text !== undefined);
}

function sectionsOfKinds(facets: MemberFacets, catalog: AreasCatalog, reader: Reader): readonly SummarySection[] {
  const { competence, interest, verified } = facets;
  const isKnown = ({ id }: CatalogArea) => competence.has(id) || verified.has(id);
  const write = (area: CatalogArea) => summaryArea(area, facets, reader);
  const text = (message: keyof typeof AREAS_MESSAGES) => reader.formatMessage(AREAS_MESSAGES[message]);

  const known = [...new Set([...competence, ...verified])].flatMap((id) => catalog.byId.get(id) ?? []);
  const fields = catalog.areas.filter(({ kind }) => kind === 'direction' || kind === 'discipline');
  const interests = fields.filter((area) => interest.has(area.id) && !isKnown(area));
  const groups = fields.flatMap((direction): readonly SummaryGroup[] => {
    const isOwn = direction.kind === 'direction' && (interest.has(direction.id) || isKnown(direction));
    const below = isOwn ? interests.filter(({ kind, parent }) => kind === 'discipline' && parent === direction.id) : [];
    if (below.length === 0) return [];
    const label = areaName(direction, reader.locale);
    return [{ id: direction.id, label, isKnown: isKnown(direction), areas: below.map(write) }];
  });
  const grouped = new Set(groups.flatMap(({ areas, id }) => [id, ...areas.map((area) => area.id)]));
  const languages = catalog.areas.filter(({ kind }) => kind === 'language');
  const spoken = languages.filter(({ id }) => competence.has(id));
  const learned = languages.filter(({ id }) => interest.has(id) && !competence.has(id));
  const free = catalog.areas.filter(({ id, kind }) => (kind === 'leisure' || kind === 'game') && interest.has(id));
  return [
    ...section({
      id: 'knows',
      label: text('knows'),
      isKnown: true,
      isOpenAtFirst: true,
      areas: known.filter(({ kind }) => kind !== 'language').map((area) => ({ ...write(area), isKnown: true })),
    }),
    ...section({
      id: 'interests',
      label: text('interests'),
      areas: interests.filter(({ id }) => !grouped.has(id)).map(write),
      groups,
    }),
    ...section({
      id: 'languages',
      label: text('languages'),
      areas: [
        ...spoken.map((area) => ({ ...write(area), isKnown: true })),
        ...learned.map((area) => ({ ...write(area), isLearning: true })),
      ],
    }),
    ...section({ id: 'leisure', label: text('leisure'), isOpenAtFirst: false, areas: free.map(write) }),
  ];
}
