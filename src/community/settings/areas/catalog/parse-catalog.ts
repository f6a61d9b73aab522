// Parses a community's stored areas. Skips invalid ones.
import { isRecord } from '#src/core/shapes.ts';
import { parseLocalizedTexts } from '#src/community/admin/metadata/localized-texts.ts';
import {
  ABOUT_FIELDS,
  AREA_KINDS,
  type AreaCategory,
  type AreaGroup,
  type AreaKind,
  type AreasCatalog,
  type AreaState,
  type CatalogArea,
  PLACEMENTS,
} from './types.ts';

export const AREA_NAME_MAX_BYTES = 200;
export const AREA_DESCRIPTION_MAX_BYTES = 1_024;
const MAX_EMOJI_LENGTH = 16;
const MAX_ABOUT_LENGTH = 100;
const MAX_ALIASES = 20;

const AREA_ID = /^[0-9a-f]{32}$/;
const CATEGORY_ID = /^[\w-]{1,64}$/;

export const isAreaId = (value: unknown): value is string => typeof value === 'string' && AREA_ID.test(value);
export const isCategoryId = (value: unknown): value is string => typeof value === 'string' && CATEGORY_ID.test(value);

export const canCarryCompetence = (kind: AreaKind): boolean => kind !== 'leisure' && kind !== 'game';

export const EMPTY_AREAS_CATALOG: AreasCatalog = { areas: [], groups: [], byId: new Map() };

export function parseAreasCatalog(json: unknown): AreasCatalog | undefined {
  if (!isRecord(json) || json['v'] !== 1 || !isRecord(json['areas'])) return undefined;
  const categories = isRecord(json['categories']) ? readEach(json['categories'], readCategory) : undefined;
  const groups = isRecord(json['groups']) ? readEach(json['groups'], readGroup) : [];
  const known = new Set(categories?.map(({ id }) => id));
  const areas = readEach(json['areas'], (id, value) => readArea(id, value, known));
  return { ...indexAreasCatalog({ areas, groups, categories }), raw: json };
}

/**
 * Also resolves the position of disciplines: those without a group belong to their direction, and those without either
 * are hidden.
 */
export function indexAreasCatalog({ areas, categories, groups, raw }: Omit<AreasCatalog, 'byId'>): AreasCatalog {
  const byId = new Map(groups.map((group) => [group.id, group]));
  const directions = new Map(areas.flatMap((area) => (area.kind === 'direction' ? [[area.id, area]] : [])));
  const settled = areas.flatMap((area) => {
    if (area.category !== undefined || area.kind !== 'discipline' || byId.has(area.group ?? '')) return area;
    const direction = directions.get(area.parent ?? '');
    if (!direction) return [];
    const { id, names } = direction;
    if (!byId.has(id)) byId.set(id, { id, names, directions: [id] });
    return { ...area, group: id };
  });
  return {
    ...(categories && { categories }),
    ...(raw && { raw }),
    groups: [...byId.values()],
    areas: settled,
    byId: new Map(settled.map((area) => [area.id, area])),
  };
}

const readEach = <Item>(
  items: Readonly<Record<string, unknown>>,
  read: (id: string, value: Readonly<Record<string, unknown>>) => Item | undefined,
): Item[] =>
  Object.entries(items).flatMap(([id, value]) => {
    const item = isRecord(value) ? read(id, value) : undefined;
    return item === undefined ? [] : [item];
  });

const readNames = (value: unknown) => parseLocalizedTexts(value, AREA_NAME_MAX_BYTES);

function readCategory(id: string, value: Readonly<Record<string, unknown>>): AreaCategory | undefined {
  const names = readNames(value['names']);
  if (!isCategoryId(id) || !names || !Array.isArray(value['states'])) return undefined;
  const aboutField = ABOUT_FIELDS.find((field) => field === value['aboutField']);
  const competence = value['competence'] === true;
  return { id, names, states: readStates(value['states']), competence, ...(aboutField && { aboutField }) };
}

function readStates(list: readonly unknown[]): AreaState[] {
  const states = new Map<string, AreaState>();
  for (const item of list) {
    const { id, legacyRel: rel, names: texts, placement: place } = isRecord(item) ? item : {};
    const [names, placement] = [readNames(texts), PLACEMENTS.find((known) => known === place)];
    if (!isCategoryId(id) || states.has(id) || !names || !placement) continue;
    const legacyRel = rel === 'interest' || rel === 'competence' ? rel : undefined;
    states.set(id, { id, names, placement, ...(legacyRel && { legacyRel }) });
  }
  return [...states.values()];
}

function readGroup(id: string, value: Readonly<Record<string, unknown>>): AreaGroup | undefined {
  const names = readNames(value['names']);
  if (!isAreaId(id) || !names) return undefined;
  const directions = Array.isArray(value['directions']) ? value['directions'].filter(isAreaId) : [];
  return { id, names, directions };
}

function readArea(
  id: string,
  value: Readonly<Record<string, unknown>>,
  categories: ReadonlySet<string>,
): CatalogArea | undefined {
  const names = readNames(value['names']);
  const kind = AREA_KINDS.find((known) => known === value['kind']);
  const isGone = value['deleted'] === true || typeof value['mergedInto'] === 'string';
  if (!isAreaId(id) || !names || !kind || isGone) return undefined;
  const { aboutValue, category, code, emoji, group, parent } = value;
  const description = parseLocalizedTexts(value['description'], AREA_DESCRIPTION_MAX_BYTES);
  const aliases = Array.isArray(value['aliases']) ? value['aliases'].filter(isFilled).slice(0, MAX_ALIASES) : [];
  return {
    id,
    kind,
    names,
    competence: canCarryCompetence(kind) && value['competence'] !== false,
    ...(typeof category === 'string' && categories.has(category) && { category }),
    ...(typeof aboutValue === 'string' && aboutValue.length <= MAX_ABOUT_LENGTH && { aboutValue }),
    ...(description && { description }),
    ...(isAreaId(parent) && { parent }),
    ...(isAreaId(group) && { group }),
    ...(isFilled(code) && { code: code.trim() }),
    ...(typeof emoji === 'string' && emoji !== '' && emoji.length <= MAX_EMOJI_LENGTH && { emoji }),
    ...(aliases.length > 0 && { aliases }),
  };
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';
