// Operations on the catalog for the editor.
import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { trimLocalizedTexts } from '#src/community/admin/metadata/localized-texts.ts';
import { clipToBytes } from '#src/community/protocol/invites/clip-to-bytes.ts';
import { AREA_NAME_MAX_BYTES, canCarryCompetence } from '../catalog/parse-catalog.ts';
import type { AreaCategory, AreaGroup, AreaKind, AreaState, CatalogArea, CatalogContent } from '../catalog/types.ts';

const ID_BYTES = 16;

const newAreaId = (): string => bytesToHex(randomBytes(ID_BYTES));

export const newArea = (kind: AreaKind, fields: Partial<CatalogArea> = {}): CatalogArea => ({
  id: newAreaId(),
  kind,
  names: {},
  competence: canCarryCompetence(kind),
  ...fields,
});

export const newAreaIn = (category: AreaCategory): CatalogArea =>
  newArea('direction', {
    category: category.id,
    competence: category.competence,
    ...(category.aboutField && { aboutValue: newAreaId() }),
  });

export const newCategory = (): AreaCategory => ({ id: newAreaId(), names: {}, states: [], competence: false });
export const newState = (): AreaState => ({ id: newAreaId(), names: {}, placement: 'interests' });
export const newGroup = (): AreaGroup => ({ id: newAreaId(), names: {}, directions: [] });

/** Creates an area for each non-empty line. */
export const areasOfLines = (text: string, language: string, category: AreaCategory): CatalogArea[] =>
  text.split('\n').flatMap((line) => {
    const name = clipToBytes(line.trim(), AREA_NAME_MAX_BYTES).trim();
    return name ? [{ ...newAreaIn(category), names: { [language]: name } }] : [];
  });

interface Identified {
  readonly id: string;
}

/** Replaces the item with the same id, or appends a new one. */
export const withItem = <Item extends Identified>(items: readonly Item[], item: Item): readonly Item[] =>
  items.some(({ id }) => id === item.id) ? items.map((one) => (one.id === item.id ? item : one)) : [...items, item];

export const withoutItem = <Item extends Identified>(items: readonly Item[], id: string): readonly Item[] =>
  items.filter((item) => item.id !== id);

/** Swaps an item with the previous (-1) or next (1) one for which `isBeside` is true. */
export function moveItem<Item extends Identified>(
  items: readonly Item[],
  id: string,
  step: -1 | 1,
  isBeside: (one: Item, other: Item) => boolean = () => true,
): readonly Item[] {
  const from = items.findIndex((item) => item.id === id);
  const item = items[from];
  if (!item) return items;
  for (let to = from + step; items[to]; to += step) {
    const other = items[to]!;
    if (isBeside(item, other)) return items.with(from, other).with(to, item);
  }
  return items;
}

/** Whether two areas are shown in the same list. */
export const areSiblings = (one: CatalogArea, other: CatalogArea): boolean =>
  one.category === other.category &&
  one.kind === other.kind &&
  (one.kind !== 'discipline' || one.group === other.group);

/** Areas below it lose their parent. */
export function deleteArea(content: CatalogContent, id: string): CatalogContent {
  return {
    ...content,
    areas: withoutItem(content.areas, id).map((area) => (area.parent === id ? { ...area, parent: undefined } : area)),
    groups: content.groups.map((group) =>
      group.directions.includes(id) ? { ...group, directions: group.directions.filter((one) => one !== id) } : group,
    ),
  };
}

export const deleteGroup = (content: CatalogContent, id: string): CatalogContent => ({
  ...content,
  groups: withoutItem(content.groups, id),
  areas: content.areas.filter(({ group, kind }) => kind !== 'discipline' || group !== id),
});

/** Applies changed settings to the category's areas, including those created before. */
export function changeCategory(content: CatalogContent, category: AreaCategory): CatalogContent {
  const { areas, categories = [] } = content;
  const { aboutField, competence, id } = category;
  const isStarNew = categories.some((before) => before.id === id && before.competence !== competence);
  return {
    ...content,
    categories: withItem(categories, category),
    areas: areas.map((area) =>
      area.category === id
        ? {
            ...area,
            ...(isStarNew && { competence: competence && canCarryCompetence(area.kind) }),
            ...(aboutField && area.aboutValue === undefined && { aboutValue: newAreaId() }),
          }
        : area,
    ),
  };
}

/** Deleting the last category of a community that originally had none restores the grouping by kind. */
export function deleteCategory(content: CatalogContent, id: string): CatalogContent {
  const { areas, categories = [], raw = {} } = content;
  const others = withoutItem(categories, id);
  return {
    ...content,
    categories: others.length > 0 || 'categories' in raw ? others : undefined,
    areas: areas.filter(({ category }) => category !== id),
  };
}

/** The areas that can be the parent of this one without creating a cycle. */
export function possibleParents({ areas, categories }: CatalogContent, area: CatalogArea): CatalogArea[] {
  const byId = new Map(areas.map((one) => [one.id, one]));
  const isFree = (candidate: CatalogArea): boolean => {
    const seen = new Set([area.id]);
    for (let above: CatalogArea | undefined = candidate; above; above = byId.get(above.parent ?? '')) {
      if (seen.has(above.id)) return false;
      seen.add(above.id);
    }
    return true;
  };
  return areas.filter((one) => (categories !== undefined || one.kind === 'direction') && isFree(one));
}

/** Prepares the categories for storage; `undefined` if a category or a state has no name. */
export function withTrimmedNames(content: CatalogContent): CatalogContent | undefined {
  const { categories } = content;
  if (!categories) return content;
  const named = categories.flatMap((category) => {
    const names = trimLocalizedTexts(category.names);
    const states = category.states.flatMap((state) => {
      const own = trimLocalizedTexts(state.names);
      return own ? [{ ...state, names: own }] : [];
    });
    return names && states.length === category.states.length ? [{ ...category, names, states }] : [];
  });
  return named.length === categories.length ? { ...content, categories: named } : undefined;
}
