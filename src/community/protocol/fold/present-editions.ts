// A new root has a new address for the community's editions, and only those carried over to it count. Members from
// before also hold older ones, including some that had lost, which newcomers have never seen.
import { changeLists, type EditionGroups } from '../editions/edition-groups.ts';
import type { EditionLink } from '../editions/edition-link.ts';
import type { EntityIds } from '../editions/entity-ids-of.ts';
import type { ControlSnapshotHints, Hex64 } from '../types.ts';

/**
 * `present`: the ids of the rumors at the new address. Entities of which none has arrived from there yet stay
 * unchanged.
 */
export function presentEditions(
  groups: EditionGroups,
  present: ReadonlySet<Hex64>,
  hints: ControlSnapshotHints,
  ids: EntityIds,
): EditionGroups {
  if (present.size === 0) return groups;
  const isPresent = ({ id }: EditionLink) => present.has(id);
  const arrived = new Set<Hex64>();
  for (const entities of groups.values()) {
    for (const [entity, links] of entities) if (links.some(isPresent)) arrived.add(entity);
  }
  const known = knownEntities(hints, ids);
  return changeLists(groups, (links, entity) => {
    if (arrived.has(entity)) return keep(links, isPresent);
    return known.has(entity) ? links : [];
  });
}

const kept = new WeakMap<readonly EditionLink[], readonly EditionLink[]>();

/** Returns the same array while its content is unchanged, so results memoised by identity stay valid. */
function keep(links: readonly EditionLink[], isPresent: (link: EditionLink) => boolean): readonly EditionLink[] {
  const left = links.filter(isPresent);
  if (left.length === links.length) return links;
  const before = kept.get(links);
  if (before?.length === left.length && before.every((link, at) => link === left[at])) return before;
  kept.set(links, left);
  return left;
}

/**
 * The entities that every community has, and those found by the last fold. Bans aren't included, because the last
 * fold's bans are kept separately.
 */
function knownEntities(hints: ControlSnapshotHints, ids: EntityIds): ReadonlySet<Hex64> {
  return new Set([
    ids.community,
    ids.everyone,
    ...(hints.tenures ?? []),
    ...(hints.roleIds ?? []),
    ...(hints.grantees ?? []).map(ids.grant),
    ...(hints.channels ?? []).map(({ channelIdHex }) => channelIdHex),
    ...(hints.categories ?? []).map(({ idHex }) => idHex),
    ...(hints.overwrites ?? []).map((overwrite) => ids.overwrite(overwrite)),
    ...Object.keys(hints.syncs ?? {}).map(ids.sync),
    ...Object.keys(hints.writers ?? {}),
  ]);
}
