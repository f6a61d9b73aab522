// When two members ban at the same time, they write two lists with the same version, and every device keeps the same
// one of them. The bans in the other list are still meant to apply.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { parseStringArray } from '../json/strict-json.ts';
import { banListEntityId } from '../keys/entity-ids.ts';
import { EDITION } from '../kinds.ts';
import { canActOnMember } from '../roster/outranks.ts';
import { PERMISSIONS } from '../roster/permissions.ts';
import type { ControlEdition, ControlState, Hex64 } from '../types.ts';

/**
 * Members who are banned only by lists that lost. Excludes those named by a later list that counts, even if that ban
 * was lifted again. With `author`, only considers that member's bans.
 */
export function lostBans(
  editions: readonly ControlEdition[],
  state: ControlState,
  communityId: Uint8Array,
  author?: Pubkey,
): Pubkey[] {
  const entity = bytesToHex(banListEntityId(communityId));
  const lists = editions.filter(({ entityId, vsk }) => vsk === EDITION.banList && bytesToHex(entityId) === entity);
  const byHash = new Map(lists.map((list) => [bytesToHex(list.selfHash), list]));
  const kept = chainOf(state.headEditions.get(entity), byHash);
  // Under a new root, only the last list exists. Members banned by earlier ones may have been unbanned since.
  const oldest = [...kept].at(-1)?.version ?? 0n;
  const { banned, ownerHex, roster } = state;
  const mayBan = (by: Pubkey, member: Pubkey) =>
    !banned.has(by) && canActOnMember(roster, by, ownerHex, member, PERMISSIONS.BAN);
  const lost = lists.flatMap((list) => {
    if (kept.has(list) || list.version < oldest || (author && list.author !== author)) return [];
    const before = new Set(list.prevHash ? targetsOf(byHash.get(bytesToHex(list.prevHash))) : []);
    const namedSince = new Set(
      [...kept].filter(({ version }) => version >= list.version).flatMap((newer) => targetsOf(newer)),
    );
    return targetsOf(list).filter(
      (member) => !before.has(member) && !namedSince.has(member) && !banned.has(member) && mayBan(list.author, member),
    );
  });
  return [...new Set(lost)].toSorted();
}

/** The list that counts and its predecessors. */
function chainOf(head: ControlEdition | undefined, byHash: ReadonlyMap<Hex64, ControlEdition>): Set<ControlEdition> {
  const chain = new Set<ControlEdition>();
  // The head in the state can be a different object than the decoded edition.
  let list = head && (byHash.get(bytesToHex(head.selfHash)) ?? head);
  while (list && !chain.has(list)) {
    chain.add(list);
    list = list.prevHash && byHash.get(bytesToHex(list.prevHash));
  }
  return chain;
}

const targetsOf = (list: ControlEdition | undefined): Pubkey[] =>
  (list && parseStringArray(list.content)?.map((member) => member.toLowerCase() as Pubkey)) ?? [];
