import type { ListAccess } from '#src/community/sync/list/list-access.ts';
import type { Community } from '#src/community/protocol/types.ts';

/** Whoever invites into the community, with the way to the account's own list of links. */
export interface InviteAccess extends ListAccess {
  /** With the keys that this account holds now. */
  readonly community: Community;
}
