// What earlier folds left is for entities of which editions are missing. Where all of them are here they alone decide,
// and so members who received them in different orders agree.
import { equalBytes } from '@noble/curves/utils.js';
import { type EditionGroups, editionsOf } from '../editions/edition-groups.ts';
import { isAtFloor } from '../editions/edition-floor.ts';
import { type EditionLink, groupByHash } from '../editions/edition-link.ts';
import type { EntityIds } from '../editions/entity-ids-of.ts';
import { EDITION } from '../kinds.ts';
import type { EditionFloor, Hex64 } from '../types.ts';
import type { FoldHints } from './fold-pass.ts';

type Floors = ReadonlyMap<Hex64, EditionFloor>;

/** The floors without those whose edition is here with all that it builds on. */
export function floorsInNeed(floors: Floors, groups: EditionGroups): Floors {
  return new Map([...floors].filter(([entity, floor]) => !reachesStart(linksFor(groups, entity, floor), floor)));
}

/** A role may have begun as one without a rank. */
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

/** The hints without what the editions say themselves. */
export function hintsInNeed(hints: FoldHints, floors: Floors, groups: EditionGroups, ids: EntityIds): FoldHints {
  const isWhole = (kind: string, entity: Hex64): boolean => {
    const links = editionsOf(groups, kind).get(entity) ?? [];
    const hashes = new Set(links.map(({ hash }) => hash));
    const isFounded = ({ prev }: EditionLink) => prev === undefined || hashes.has(prev);
    return links.length > 0 && !floors.has(entity) && links.every(isFounded);
  };
  const banFloor = floors.get(ids.banList);
  const banLists = editionsOf(groups, EDITION.banList).get(ids.banList) ?? [];
  return {
    ...hints,
    ...(isWhole(EDITION.role, ids.everyone) && { everyone: undefined, legacyChannels: undefined }),
    ...(isWhole(EDITION.banList, ids.banList) && { banned: undefined, banMarks: undefined }),
    // The list that banned them is here.
    ...(banFloor && banLists.some((link) => isAtFloor(link, banFloor, true)) && { banned: undefined }),
  };
}
