// A floor is the last head of an entity that this device accepted. A fold that lacks editions doesn't go back behind
// it.
import { bytesToHex, equalBytes } from '@noble/curves/utils.js';
import { RANKED_EDITION_KINDS } from '../kinds.ts';
import type { ControlEdition, EditionFloor, Hex64 } from '../types.ts';
import { type EditionLink, newestFirst } from './edition-link.ts';
import { perEdition } from './per-object.ts';

const isRanked = ({ vsk }: EditionFloor): boolean => vsk !== undefined && RANKED_EDITION_KINDS.has(vsk);

const plainFloorOf = perEdition(({ author, rumorId, selfHash, version, vsk }): EditionFloor => ({
  version,
  hash: selfHash,
  rumorId: bytesToHex(rumorId),
  author,
  vsk,
}));

/** `rebased`: whether the edition was chosen although it doesn't descend from the previous floor. */
export const floorOf = (edition: ControlEdition, rebased = false): EditionFloor =>
  rebased ? { ...plainFloorOf(edition), rebased } : plainFloorOf(edition);

/** The floor of an entity, if it belongs to the same group of kinds, ranked or not, as `kind`. */
export function floorFor(
  floors: ReadonlyMap<Hex64, EditionFloor>,
  entity: Hex64,
  kind: string,
): EditionFloor | undefined {
  const floor = floors.get(entity);
  return floor?.vsk === undefined || isRanked(floor) === RANKED_EDITION_KINDS.has(kind) ? floor : undefined;
}

/** The floors of all entities that determine permissions. */
export const rankedFloors = (floors: ReadonlyMap<Hex64, EditionFloor>): ReadonlyMap<Hex64, EditionFloor> =>
  new Map([...floors].filter(([, floor]) => floor.vsk === undefined || isRanked(floor)));

/**
 * Whether the edition has the same version and hash as the floor. With `exactly`, also the same rumor id, if the floor
 * has one.
 */
export const isAtFloor = ({ edition, id }: EditionLink, floor: EditionFloor, exactly = false): boolean =>
  edition.version === floor.version &&
  equalBytes(edition.selfHash, floor.hash) &&
  (!exactly || floor.rumorId === undefined || floor.rumorId === id);

/**
 * The heads of a fold. A head that determines permissions isn't replaced by an entity of another kind with the same id.
 */
export class RankedFloorMap extends Map<Hex64, EditionFloor> {
  override set(entity: Hex64, floor: EditionFloor): this {
    const present = this.get(entity);
    return present && isRanked(present) && !isRanked(floor) ? this : super.set(entity, floor);
  }
}

/** The heads of a fold and their editions, which always change together. */
export interface FoldedHeads {
  readonly heads: Map<Hex64, EditionFloor>;
  readonly headEditions: Map<Hex64, ControlEdition>;
}

export function storeHead({ heads, headEditions }: FoldedHeads, link: EditionLink, rebased = false): void {
  const floor = floorOf(link.edition, rebased);
  heads.set(link.entity, floor);
  if (heads.get(link.entity) === floor) headEditions.set(link.entity, link.edition);
}

/** A deleted entity stays deleted: its head is the latest deletion, even if there are later versions. */
export function settleDeletedHead(deletions: readonly EditionLink[], folded: FoldedHeads): void {
  const [latest] = deletions.toSorted(newestFirst);
  if (latest) storeHead(folded, latest);
}
