import { pickLocalizedText } from '#src/community/admin/metadata/localized-texts.ts';
import type { AreaGroup, AreaKind, AreasCatalog, CatalogArea } from './types.ts';

export const areaName = ({ names }: Pick<CatalogArea, 'names'>, locale: string): string =>
  pickLocalizedText(names, locale);

export const areasOfKind = ({ areas }: AreasCatalog, kind: AreaKind): CatalogArea[] =>
  areas.filter((area) => area.kind === kind);

/** Groups with at least one area. With `directions`, only those offered for one of them. */
export function groupsForDirections({ areas, groups }: AreasCatalog, directions?: readonly string[]): AreaGroup[] {
  const used = new Set(areas.map(({ group }) => group));
  return groups.filter(
    (group) => used.has(group.id) && (!directions || group.directions.some((id) => directions.includes(id))),
  );
}

/** Whether the area matches the search text in any language. */
export function matchesSearch({ aliases = [], names }: CatalogArea, search: string): boolean {
  const text = [...Object.values(names), ...aliases].join(' ').toLocaleLowerCase();
  return text.includes(search.trim().toLocaleLowerCase());
}
