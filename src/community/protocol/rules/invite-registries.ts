// While others hold live invite links, whoever is shut out of a community can come back through one of them.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { hasCommunityPermission } from '../roster/member-permissions.ts';
import { PERMISSIONS } from '../roster/permissions.ts';
import type { ControlState, Hex64 } from '../types.ts';

/**
 * Whether somebody besides the creator and the `except` members has live invite links. Whoever is banned, or may not invite
 * any more, is to have none, although what they have written about their links can stand for good. `openDoor` is the key of
 * the link by which everybody comes in: it counts as somebody else's, also for whoever made it.
 */
export function hasOtherInviteRegistries(
  {
    banned,
    ownerHex,
    registriesByCreator,
    roster,
  }: Pick<ControlState, 'banned' | 'ownerHex' | 'registriesByCreator' | 'roster'>,
  creator: Pubkey,
  openDoor: Hex64 | undefined,
  except: Iterable<Pubkey> = [],
): boolean {
  const ignored = new Set([...except, ...banned]);
  return [...registriesByCreator].some(
    ([member, links]) =>
      (member === creator ? openDoor !== undefined && namesLink(links, openDoor) : links.length > 0) &&
      !ignored.has(member) &&
      hasCommunityPermission(roster, member, ownerHex, PERMISSIONS.CREATE_INVITE),
  );
}

/** Whose link it is, as long as the community counts it as live. */
export const makerOfLink = (
  { registriesByCreator }: Pick<ControlState, 'registriesByCreator'>,
  linkSigner: Hex64 | undefined,
): Pubkey | undefined =>
  linkSigner === undefined
    ? undefined
    : [...registriesByCreator].find(([, links]) => namesLink(links, linkSigner))?.[0];

const namesLink = (links: readonly string[], linkSigner: Hex64): boolean =>
  links.some((link) => link.toLowerCase() === linkSigner);
