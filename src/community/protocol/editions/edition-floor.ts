// The head of an entity that this device has accepted last. A fold that misses editions holds on to it.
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

/** `rebased`: it was chosen although it doesn't follow from the floor before it. */
export const floorOf = (edition: ControlEdition, rebased = false): EditionFloor =>
  rebased ? { ...plainFloorOf(edition), rebased } : plainFloorOf(edition);

/** The floor that counts for an entity read as this kind. */
export function floorFor(
  floors: ReadonlyMap<Hex64, EditionFloor>,
  entity: Hex64,
  kind: string,
): EditionFloor | undefined {
  const floor = floors.get(entity);
  return floor?.vsk === undefined || isRanked(floor) === RANKED_EDITION_KINDS.has(kind) ? floor : undefined;
}

/** The floors of everything that says who may do what. */
export const rankedFloors = (floors: ReadonlyMap<Hex64, EditionFloor>): ReadonlyMap<Hex64, EditionFloor> =>
  new Map([...floors].filter(([, floor]) => floor.vsk === undefined || isRanked(floor)));

/** Whether the edition reads the same as the floor's; with `exactly` it is the same one, if the floor says which. */
export const isAtFloor = ({ edition, id }: EditionLink, floor: EditionFloor, exactly = false): boolean =>
  edition.version === floor.version &&
  equalBytes(edition.selfHash, floor.hash) &&
  (!exactly || floor.rumorId === undefined || floor.rumorId === id);

/** The heads of a fold. Who may do what is not displaced by an entity of another sort that uses the same id. */
export class RankedFloorMap extends Map<Hex64, EditionFloor> {
  override set(entity: Hex64, floor: EditionFloor): this {
    const present = this.get(entity);
    return present && isRanked(present) && !isRanked(floor) ? this : super.set(entity, floor);
  }
}

/** The heads of a fold with their editions, which always change together. */
export interface FoldedHeads {
  readonly heads: Map<Hex64, EditionFloor>;
  readonly headEditions: Map<Hex64, ControlEdition>;
}

export function storeHead({ heads, headEditions }: FoldedHeads, link: EditionLink, rebased = false): void {
  const floor = floorOf(link.edition, rebased);
  heads.set(link.entity, floor);
  if (heads.get(link.entity) === floor) headEditions.set(link.entity, link.edition);
}

/** Once deleted, an entity stays deleted: its head is the latest deletion, whatever later versions say. */
export function settleDeletedHead(deletions: readonly EditionLink[], folded: FoldedHeads): void {
  const [latest] = deletions.toSorted(newestFirst);
  if (latest) storeHead(folded, latest);
}
