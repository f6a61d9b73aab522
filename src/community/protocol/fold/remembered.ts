// Floors and hints from earlier folds are only for entities whose editions are missing. Otherwise the editions alone
// decide, so members who received them in different orders agree.
import { equalBytes } from '@noble/curves/utils.js';
import { type EditionGroups, editionsOf } from '../editions/edition-groups.ts';
import { isAtFloor } from '../editions/edition-floor.ts';
import { type EditionLink, groupByHash } from '../editions/edition-link.ts';
import type { EntityIds } from '../editions/entity-ids-of.ts';
import { EDITION } from '../kinds.ts';
import type { EditionFloor, Hex64 } from '../types.ts';
import type { FoldHints } from './fold-pass.ts';

type Floors = ReadonlyMap<Hex64, EditionFloor>;

/**
 * Removes the floors whose edition is present with all its ancestors. `present`: the ids of the rumors under a new
 * root. Those need no ancestors, and they supersede the floors from before they arrived.
 */
export function floorsInNeed(floors: Floors, groups: EditionGroups, present?: ReadonlySet<Hex64>): Floors {
  const isNeeded = ([entity, floor]: [Hex64, EditionFloor]): boolean => {
    const links = linksFor(groups, entity, floor);
    if (!hasArrived(links, present)) return !reachesStart(links, floor);
    const isHere = links.some((link) => isAtFloor(link, floor, true));
    return !isHere && (floor.rumorId === undefined || present?.has(floor.rumorId) === true);
  };
  return new Map([...floors].filter(isNeeded));
}

const hasArrived = (links: readonly EditionLink[], present: ReadonlySet<Hex64> | undefined): boolean =>
  present !== undefined && links.some(({ id }) => present.has(id));

/** A ranked role may have started as one without a rank. */
function linksFor(groups: EditionGroups, entity: Hex64, { vsk }: EditionFloor): readonly EditionLink[] {
  const links = (kind: string) => editionsOf(groups, kind).get(entity) ?? [];
  const isRole = vsk === EDITION.role || vsk === EDITION.legacyRole;
  return isRole ? [...links(EDITION.role), ...links(EDITION.legacyRole)] : links(vsk ?? '');
}

function reachesStart(links: readonly EditionLink[], { author, hash, version }: EditionFloor): boolean {
  let link = links.find(
    (candidate) =>
      candidate.version === version && candidate.author === author && equalBytes(candidate.edition.selfHash, hash),
  );
  if (link?.prev === undefined) return link !== undefined;
  const byHash = groupByHash(links);
  while (link?.prev !== undefined) link = byHash.get(link.prev)?.[0];
  return link !== undefined;
}

/** Removes the hints that the editions themselves make unnecessary. */
export function hintsInNeed(
  hints: FoldHints,
  floors: Floors,
  groups: EditionGroups,
  ids: EntityIds,
  present?: ReadonlySet<Hex64>,
): FoldHints {
  const isWhole = (kind: string, entity: Hex64): boolean => {
    const links = editionsOf(groups, kind).get(entity) ?? [];
    const hashes = new Set(links.map(({ hash }) => hash));
    const isFounded = ({ prev }: EditionLink) => prev === undefined || hashes.has(prev);
    return links.length > 0 && !floors.has(entity) && (hasArrived(links, present) || links.every(isFounded));
  };
  const hasAllBans = isWhole(EDITION.banList, ids.banList);
  const banFloor = floors.get(ids.banList);
  const banLists = editionsOf(groups, EDITION.banList).get(ids.banList) ?? [];
  return {
    ...hints,
    ...(isWhole(EDITION.role, ids.everyone) && { everyone: undefined, legacyChannels: undefined }),
    ...(hasAllBans && { banned: undefined }),
    // Under a new root, no edition records bans that were lifted earlier.
    ...(hasAllBans && !hasArrived(banLists, present) && { banMarks: undefined }),
    // The ban list's edition is present.
    ...(banFloor && banLists.some((link) => isAtFloor(link, banFloor, true)) && { banned: undefined }),
  };
}
