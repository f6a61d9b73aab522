import type { Pubkey } from '#src/core/contracts/ids.ts';
import { grantCitation } from '#src/community/protocol/authority.ts';
import type { Community, ControlState, EditionAuthority } from '#src/community/protocol/types.ts';

/** The author's own grant, as whoever acts on the community has to name it. The owner names none. */
export const authorityCitationFor = (
  { id }: Pick<Community, 'id'>,
  state: ControlState | undefined,
  author: Pubkey,
): EditionAuthority | undefined => state && grantCitation(state, id, author);
