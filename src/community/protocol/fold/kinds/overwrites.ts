/*
 * Collects the permission overwrites in force, one per entity at most from editions, and returns
 * them in a copy of the roster. Hints are added afterwards for entities that no edition settled.
 * Bans, roster and tenure come from the pass state and must be folded first.
 */
import { ownEntityOf, readOverwrite } from '../../editions/edition-contents.ts';
import { editionsOf } from '../../editions/edition-groups.ts';
import type { EditionLink } from '../../editions/edition-link.ts';
import { EDITION } from '../../kinds.ts';
import { mayWriteOverwrite } from '../../roster/may-write-overwrite.ts';
import type { ControlState, Hex64, PermissionOverwrite } from '../../types.ts';
import type { FoldPass } from '../fold-pass.ts';
import { headWithRebase } from '../head-with-rebase.ts';

/** Permission exceptions for roles and members in individual channels and categories. */
export function foldOverwrites(pass: FoldPass): Partial<ControlState> {
  const { floors, groups, hints, ids, owner } = pass.source;
  const { banned, rankedRoster, roster, tenure } = pass.state;
  if (!rankedRoster) return {};
  const overwrites: PermissionOverwrite[] = [];
  /** Entities for which the editions are sufficient, so that hints aren't used. */
  const handled = new Set<Hex64>();
  const mayWrite = ({ author, edition, hash }: EditionLink): boolean => {
    const overwrite = readOverwrite(edition);
    // Unreadable content counts as not writable, so it can't make an entity eligible for a head.
    return overwrite !== undefined && mayWriteOverwrite(roster, owner, banned, tenure, overwrite, author, hash);
  };
  for (const [entity, editions] of editionsOf(groups, EDITION.overwrite)) {
    const links = editions.filter((link) => ownEntityOf(link, ids) === entity);
    if (links.length === 0) continue;
    // If no author had the right, there is no head, but the entity still counts as handled and its
    // hint is ignored. Only a withheld head leaves room for the hint.
    const head = links.some(mayWrite) ? headWithRebase(pass, EDITION.overwrite, entity, links, mayWrite) : undefined;
    if (head === 'withheld') continue;
    handled.add(entity);
    const overwrite = head && readOverwrite(head.edition);
    // Allow 1n and deny 2n combine to 3n, so the overwrite is kept. If both are 0n it changes
    // nothing and is dropped.
    if (overwrite && (overwrite.allow | overwrite.deny) !== 0n) overwrites.push(overwrite);
  }
  for (const overwrite of hints.overwrites ?? []) {
    const entity = ids.overwrite(overwrite);
    // A hint needs a floor for its entity as well, so one without a floor is ignored even if no
    // editions are present.
    if (floors.has(entity) && !handled.has(entity)) overwrites.push(overwrite);
  }
  return { roster: { ...roster, overwrites } };
}
