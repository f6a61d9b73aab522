import type { Pubkey } from '#src/core/contracts/ids.ts';
import { linkOf, oldestFirst } from '../editions/edition-link.ts';
import type { ControlEdition, Hex64 } from '../types.ts';

/**
 * The editions that a member has written since the root changed, without knowing about the new root. Includes those
 * that build on editions under the new root or start a new entity; all others had already been superseded. `present`:
 * the ids of the rumors under the new root.
 */
export function lateEditions(
  known: readonly ControlEdition[],
  present: ReadonlySet<Hex64>,
  author: Pubkey,
  sinceSecs: number,
): ControlEdition[] {
  const links = known.map(linkOf).toSorted(oldestFirst);
  const there = links.filter(({ id }) => present.has(id));
  const hashes = new Set(there.map(({ hash }) => hash));
  const entities = new Set(there.map(({ entity }) => entity));
  return links.flatMap((link) => {
    const { edition, entity, hash, id, prev } = link;
    const isFounded = prev === undefined ? !entities.has(entity) : hashes.has(prev);
    if (link.author !== author || present.has(id) || edition.createdAt < sinceSecs || !isFounded) return [];
    hashes.add(hash);
    return edition;
  });
}
