import { grantEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Community, ControlState, EditionAuthority } from '#src/community/protocol/types.ts';

/** The author's own grant, as whoever acts on the community has to name it. The owner names none. */
export function authorityCitationFor(
  { id }: Pick<Community, 'id'>,
  state: ControlState | undefined,
  author: Pubkey,
): EditionAuthority | undefined {
  if (!state || author === state.ownerHex) return undefined;
  const entityId = grantEntityId(id, parseHex32(author));
  const head = state.heads.get(bytesToHex(entityId));
  return head && { entityId, version: head.version, editionHash: head.hash };
}
