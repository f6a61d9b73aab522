import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { EditionFields } from '#src/community/protocol/editions/build-control-edition.ts';
import type { ControlState, Hex64 } from '#src/community/protocol/types.ts';
import { authorityCitationFor } from './authority-citation.ts';

/** What the edition that follows an entity's head says of itself, and by which grant the actor may write it. */
export function nextEditionFields(
  state: ControlState,
  communityId: Uint8Array,
  actor: Pubkey,
  entity: Hex64 | Uint8Array,
): EditionFields {
  const head = state.heads.get(typeof entity === 'string' ? entity : bytesToHex(entity));
  return {
    actorPubkey: actor,
    version: (head?.version ?? 0) + 1,
    ...(head && { prevHash: head.hash }),
    authority: authorityCitationFor({ id: communityId }, state, actor),
  };
}
