import type { Pubkey } from '#src/core/contracts/ids.ts';
import { grantCitation } from '#src/community/protocol/authority.ts';
import type { Community, ControlState, EditionAuthority } from '#src/community/protocol/types.ts';

/** The citation of the author's own grant, which every change of the community needs. `undefined` for the owner. */
export const authorityCitationFor = (
  { id }: Pick<Community, 'id'>,
  state: ControlState | undefined,
  author: Pubkey,
): EditionAuthority | undefined => state && grantCitation(state, id, author);
