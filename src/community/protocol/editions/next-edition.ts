import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { grantCitation } from '../authority.ts';
import type { ControlState, Hex64 } from '../types.ts';
import type { EditionFields } from './build-control-edition.ts';

/** What the edition that follows an entity's head says of itself, and by which grant the actor may write it. */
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
    version: (head?.version ?? 0n) + 1n,
    ...(head && { prevHash: head.hash }),
    ...(authority && { authority }),
  };
}
