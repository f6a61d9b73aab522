import { isRecord } from '#src/core/shapes.ts';
import { indexAreasCatalog } from './parse-catalog.ts';
import type { AreaCategory, AreaGroup, AreaState, CatalogArea, CatalogContent } from './types.ts';

type Json = Readonly<Record<string, unknown>>;

/** The stored format. Keeps unknown fields and the deletion marks of deleted areas. */
export function serializeAreasCatalog(content: CatalogContent): Record<string, unknown> {
  const { areas, categories, groups, raw = {} } = indexAreasCatalog(content);
  const listed = new Set(areas.map(({ id }) => id));
  const gone = Object.entries(sectionOf(raw, 'areas')).flatMap(([id, value]) =>
    !listed.has(id) && isRecord(value) ? [[id, { ...value, deleted: true }] as const] : [],
  );
  const write = <Item extends { readonly id: string }>(
    section: Section,
    items: readonly Item[],
    fieldsOf: (item: Item) => Json,
  ) =>
    items.map((item) => {
      const fields = fieldsOf(item);
      return [item.id, { ...unknownOf(raw, section, item.id, fields), ...present(fields) }] as const;
    });
  return {
    ...raw,
    v: 1,
    ...(categories && { categories: Object.fromEntries(write('categories', categories, categoryFields)) }),
    groups: Object.fromEntries(write('groups', groups, groupFields)),
    areas: Object.fromEntries([...write('areas', areas, areaFields), ...gone]),
  };
}

/** Equal for catalogs with the same content. */
export const catalogFingerprint = (content: CatalogContent): string => JSON.stringify(serializeAreasCatalog(content));

/** Merges the stored data of two catalogs, including unknown fields. The second takes precedence. */
export function joinRaw(first: Json = {}, second: Json = {}): Json {
  const sections = SECTIONS.flatMap((section) =>
    section in first || section in second
      ? [[section, { ...sectionOf(first, section), ...sectionOf(second, section) }] as const]
      : [],
  );
  return { ...first, ...second, ...Object.fromEntries(sections) };
}

const SECTIONS = ['categories', 'groups', 'areas'] as const;
type Section = (typeof SECTIONS)[number];

const sectionOf = (raw: Json, section: Section): Json => {
  const value = raw[section];
  return isRecord(value) ? value : {};
};

function unknownOf(raw: Json, section: Section, id: string, known: Json): Json {
  const items = sectionOf(raw, section);
  const stored = Object.hasOwn(items, id) ? items[id] : undefined;
  // Items that were deleted and restored, for example by an import, lose their deletion mark.
  const { deleted: _, mergedInto: __, ...kept } = isRecord(stored) ? stored : {};
  return Object.fromEntries(Object.entries(kept).filter(([key]) => !(key in known)));
}

const present = (fields: Json): Json =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));

// Lists every field, because `undefined` removes a stored value.
const categoryFields = ({ aboutField, competence, names, states }: AreaCategory): Json => ({
  names,
  states: states.map(stateFields),
  competence,
  aboutField,
});
const stateFields = ({ id, legacyRel, names, placement }: AreaState): Json =>
  present({ id, names, placement, legacyRel });
const groupFields = ({ directions, names }: AreaGroup): Json => ({ names, directions });
const areaFields = (area: CatalogArea): Json => {
  const { aboutValue, aliases, category, code, competence, description, emoji, group, kind, names, parent } = area;
  return { kind, category, aboutValue, names, description, parent, group, code, emoji, aliases, competence };
};
