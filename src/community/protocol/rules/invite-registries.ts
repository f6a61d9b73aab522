// While others hold live invite links, whoever is shut out of a community can come back through one of them.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { hasCommunityPermission } from '../roster/member-permissions.ts';
import { PERMISSIONS } from '../roster/permissions.ts';
import type { ControlState } from '../types.ts';

/**
 * Whether somebody besides the creator and the `except` members has live invite links. Whoever is banned, or may not invite
 * any more, is to have none, although what they have written about their links can stand for good.
 */
export function hasOtherInviteRegistries(
  {
    banned,
    ownerHex,
    registriesByCreator,
    roster,
  }: Pick<ControlState, 'banned' | 'ownerHex' | 'registriesByCreator' | 'roster'>,
  creator: Pubkey,
  except: Iterable<Pubkey> = [],
): boolean {
  const ignored = new Set([creator, ...except, ...banned]);
  return [...registriesByCreator].some(
    ([member, links]) =>
      links.length > 0 &&
      !ignored.has(member) &&
      hasCommunityPermission(roster, member, ownerHex, PERMISSIONS.CREATE_INVITE),
  );
}
