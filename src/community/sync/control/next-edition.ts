import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { grantCitation } from '#src/community/protocol/authority.ts';
import type { ControlState, Hex64 } from '#src/community/protocol/types.ts';
import type { EditionFields } from '#src/community/protocol/editions/build-control-edition.ts';

/** The fields of the edition that follows an entity's head, including the citation of the actor's grant. */
export function nextEditionFields(
  state: Pick<ControlState, 'heads' | 'ownerHex'>,
  communityId: Uint8Array,
  actor: Pubkey,
  entity: Hex64 | Uint8Array,
): EditionFields {
  const head = state.heads.get(typeof entity === 'string' ? entity : bytesToHex(entity));
  const authority = grantCitation(state, communityId, actor);
  return {
    actorPubkey: actor,
    createdAtSecs: nowSeconds(),
    version: (head?.version ?? 0n) + 1n,
    ...(head && { prevHash: head.hash }),
    ...(authority && { authority }),
  };
}
