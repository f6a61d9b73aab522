import { equalBytes } from '@noble/curves/utils.js';
import { compareTexts } from '#src/core/compare-texts.ts';
import { EDITION } from '../kinds.ts';
import type { ControlEdition, Hex64 } from '../types.ts';
import { admitWithAncestors, type EditionLink, linkOf, newestFirst } from './edition-link.ts';
import type { EntityIds } from './entity-ids-of.ts';

/** Editions of these kinds only count if they are tied to the community. */
const BOUND_KINDS: ReadonlySet<string> = new Set([
  EDITION.role,
  EDITION.overwrite,
  EDITION.category,
  EDITION.tenure,
  EDITION.channelSync,
  EDITION.writerLog,
]);

/** Entities sorted by id, each with its editions, newest first. */
export type EditionsByEntity = ReadonlyMap<Hex64, readonly EditionLink[]>;

export type EditionGroups = ReadonlyMap<string, EditionsByEntity>;

/**
 * Groups a community's editions by kind and entity. The result doesn't depend on the order in which they arrived or on
 * duplicates, and all folds rely on that. With `grouped`, adds to existing groups; unchanged lists keep their identity,
 * so results memoised by identity stay valid.
 */
export function groupEditions(
  editions: Iterable<ControlEdition>,
  ids: EntityIds,
  grouped: EditionGroups = new Map(),
): EditionGroups {
  const added = new Map<string, Map<Hex64, EditionLink[]>>();
  for (const edition of editions) {
    if (!belongsHere(edition, ids)) continue;
    const link = linkOf(edition);
    let entities = added.get(edition.vsk);
    if (!entities) added.set(edition.vsk, (entities = new Map()));
    const links = entities.get(link.entity);
    if (links) links.push(link);
    else entities.set(link.entity, [link]);
  }
  const groups = new Map(grouped);
  for (const [kind, entities] of added) groups.set(kind, merge(editionsOf(grouped, kind), entities));
  return groups;
}

function merge(grouped: EditionsByEntity, added: EditionsByEntity): EditionsByEntity {
  const merged = new Map(grouped);
  for (const [entity, links] of added) {
    const distinct = new Map([...(grouped.get(entity) ?? []), ...links].map((link) => [link.id, link]));
    merged.set(entity, [...distinct.values()].sort(newestFirst));
  }
  return merged.size > grouped.size ? new Map([...merged].sort(([a], [b]) => compareTexts(a, b))) : merged;
}

const belongsHere = ({ binding, vsk }: ControlEdition, ids: EntityIds): boolean =>
  binding ? equalBytes(binding, ids.binding) : !BOUND_KINDS.has(vsk);

const NONE: EditionsByEntity = new Map();

export const editionsOf = (groups: EditionGroups, kind: string): EditionsByEntity => groups.get(kind) ?? NONE;

/** Replaces each entity's list by the result of `change`. Entities with an empty list are removed. */
export const changeLists = (
  groups: EditionGroups,
  change: (links: readonly EditionLink[], entity: Hex64) => readonly EditionLink[],
): EditionGroups =>
  new Map(
    Array.from(groups, ([kind, entities]) => {
      const changed = new Map<Hex64, readonly EditionLink[]>();
      for (const [entity, all] of entities) {
        const links = change(all, entity);
        if (links.length > 0) changed.set(entity, links);
      }
      return [kind, changed];
    }),
  );

/** The editions that pass `keep` and their ancestors. Unchanged lists keep their identity. */
export const filterEditions = (groups: EditionGroups, keep: (link: EditionLink) => boolean): EditionGroups =>
  changeLists(groups, (links) => admitWithAncestors(links, keep));
