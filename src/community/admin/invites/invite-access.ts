import type { ListAccess } from '#src/community/sync/list/list-access.ts';
import type { Community } from '#src/community/protocol/types.ts';

/** What creating and changing invites to a community needs, including access to the account's list of links. */
export interface InviteAccess extends ListAccess {
  /** Includes all keys that this account currently holds. */
  readonly community: Community;
}
