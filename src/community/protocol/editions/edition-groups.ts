import { equalBytes } from '@noble/curves/utils.js';
import { compareTexts } from '#src/core/compare-texts.ts';
import { EDITION } from '../kinds.ts';
import type { ControlEdition, Hex64 } from '../types.ts';
import { admitWithAncestors, type EditionLink, linkOf, newestFirst } from './edition-link.ts';
import type { EntityIds } from './entity-ids-of.ts';

/** Editions of these kinds count only when they are tied to the community. */
const BOUND_KINDS: ReadonlySet<string> = new Set([
  EDITION.role,
  EDITION.overwrite,
  EDITION.category,
  EDITION.tenure,
  EDITION.channelSync,
  EDITION.writerLog,
]);

/** Entities in the order of their ids, and the editions of each newest first. */
export type EditionsByEntity = ReadonlyMap<Hex64, readonly EditionLink[]>;

export type EditionGroups = ReadonlyMap<string, EditionsByEntity>;

/**
 * A community's editions by kind and entity. Nothing in it tells in which order they arrived, or how often, and all that
 * is folded relies on that. Given what is grouped already, it adds to that; lists to which nothing is added stay the
 * same ones, so that what was found out about them still holds.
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

/** Each entity with the list that `change` makes of its own; an empty one goes. */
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

/** The editions that `keep` lets in and those on which they build; the same lists where nothing goes. */
export const filterEditions = (groups: EditionGroups, keep: (link: EditionLink) => boolean): EditionGroups =>
  changeLists(groups, (links) => admitWithAncestors(links, keep));
