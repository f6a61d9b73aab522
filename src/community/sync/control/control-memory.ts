// What each fold of a community keeps for the next one: the newest edition of each entity, and hints for entities whose
// editions go missing.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { CONTROL_HINTS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { RANKED_EDITION_KINDS } from '#src/community/protocol/kinds.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import type { Community, EditionFloor, Epoch, Hex64 } from '#src/community/protocol/types.ts';

interface CommunityFloors {
  readonly rootName: string;
  readonly rootEpoch: Epoch;
  readonly floors: Map<Hex64, EditionFloor>;
}

/** Each root starts with new floors, because only editions carried over to it count. */
const floorsOf = new Map<CommunityId, CommunityFloors>();
const hintTexts = new KvPrefixMap<string>({ prefix: CONTROL_HINTS_PREFIX });

/** Changes with each login, to detect results for a previous account. */
let visit = Symbol('visit');
export const controlMemoryVisit = (): symbol => visit;

/** Resolves when the stored hints have been loaded. `controlHintsOf` needs that. */
export function controlHintsReady(): Promise<void> {
  registerExitReset('control state', resetControlCaches);
  return hintTexts.ready();
}

export function controlFloorsFor(community: Pick<Community, 'idHex' | 'root' | 'rootEpoch'>): Map<Hex64, EditionFloor> {
  const { idHex, rootEpoch } = community;
  const rootName = rootNameOf(community);
  const known = floorsOf.get(idHex);
  if (known?.rootName === rootName) return known.floors;
  const floors = new Map<Hex64, EditionFloor>();
  // A screen may still request the floors of the previous root.
  if (!known || known.rootEpoch <= rootEpoch) floorsOf.set(idHex, { rootName, rootEpoch, floors });
  return floors;
}

/** In serialised form. */
export const controlHintsOf = (idHex: CommunityId): string | undefined => hintTexts.get(idHex);

/** Modifies `floors`, which must be the community's. */
export function rememberFold(
  idHex: CommunityId,
  floors: Map<Hex64, EditionFloor>,
  heads: ReadonlyMap<Hex64, EditionFloor>,
  hints: string | undefined,
): void {
  for (const [entity, head] of heads) if (replacesFloor(head, floors.get(entity))) floors.set(entity, head);
  if (hints !== undefined && hints !== hintTexts.get(idHex)) hintTexts.set(idHex, hints);
}

export function resetControlCaches(): void {
  visit = Symbol('visit');
  floorsOf.clear();
  hintTexts.reset();
}

function replacesFloor(head: EditionFloor, floor: EditionFloor | undefined): boolean {
  if (!floor) return true;
  if (isRanked(floor) && !isRanked(head)) return false;
  return head.version > floor.version || head.rebased === true || (isRanked(head) && !isRanked(floor));
}

const isRanked = ({ vsk }: EditionFloor): boolean => vsk !== undefined && RANKED_EDITION_KINDS.has(vsk);
