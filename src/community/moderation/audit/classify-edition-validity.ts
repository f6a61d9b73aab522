import { bytesToHex } from '@noble/hashes/utils.js';
import type { ControlEdition, ControlState } from '#src/community/protocol/types.ts';

/**
 * `current`: in force. `superseded`: was in force until a later edition replaced it. `dropped`: never in force, because
 * its author lacked the permission or a competing edition won. `unknown`: the state hasn't been folded yet.
 */
export type EditionValidity = 'current' | 'superseded' | 'dropped' | 'unknown';

const placeOf = (entityId: Uint8Array | string, hash: Uint8Array): string =>
  `${typeof entityId === 'string' ? entityId : bytesToHex(entityId)}:${bytesToHex(hash)}`;

/** By the hex id of each edition's rumor. */
export function classifyEditionValidity(
  editions: readonly ControlEdition[],
  state: Pick<ControlState, 'headEditions'> | undefined,
): ReadonlyMap<string, EditionValidity> {
  const idOf = ({ rumorId }: ControlEdition) => bytesToHex(rumorId);
  if (!state) return new Map(editions.map((edition) => [idOf(edition), 'unknown']));
  const byPlace = new Map(editions.map((edition) => [placeOf(edition.entityId, edition.selfHash), edition]));
  const byId = new Map(editions.map((edition) => [idOf(edition), edition]));
  const validity = new Map<string, EditionValidity>(editions.map((edition) => [idOf(edition), 'dropped']));
  const heads = new Set([...state.headEditions.values()].map(idOf));
  for (const [entityId, head] of state.headEditions) {
    validity.set(idOf(head), 'current');
    const visited = new Set<ControlEdition>();
    for (let edition = byId.get(idOf(head)); edition?.prevHash && !visited.has(edition);) {
      visited.add(edition);
      edition = byPlace.get(placeOf(entityId, edition.prevHash));
      if (edition && !heads.has(idOf(edition))) validity.set(idOf(edition), 'superseded');
    }
  }
  return validity;
}

/**
 * Leaves out what was never in force and isn't by a member. People who were locked out can write any number of such
 * editions.
 */
export const editionsToList = (
  editions: readonly ControlEdition[],
  validity: ReadonlyMap<string, EditionValidity>,
  isMember: (edition: ControlEdition) => boolean,
): readonly ControlEdition[] =>
  editions.filter((edition) => validity.get(bytesToHex(edition.rumorId)) !== 'dropped' || isMember(edition));
