// Under a new root the entries of a community stand at a new address, and only those count that were brought there. Members
// who have been here before hold older ones as well, also such as had lost, and newcomers have never seen those.
import { changeLists, type EditionGroups } from '../editions/edition-groups.ts';
import type { EditionLink } from '../editions/edition-link.ts';
import type { EntityIds } from '../editions/entity-ids-of.ts';
import type { ControlSnapshotHints, Hex64 } from '../types.ts';

/** `present`: the rumors at the new address. Where none of an entity has come from there yet, it stays as it was. */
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

/** The same list for as long as the same ones are left: what was found out about it still holds. */
function keep(links: readonly EditionLink[], isPresent: (link: EditionLink) => boolean): readonly EditionLink[] {
  const left = links.filter(isPresent);
  if (left.length === links.length) return links;
  const before = kept.get(links);
  if (before?.length === left.length && before.every((link, at) => link === left[at])) return before;
  kept.set(links, left);
  return left;
}

/** What every community has, and what the last fold has found. Bans are not among it, since it remembers who is banned. */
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
