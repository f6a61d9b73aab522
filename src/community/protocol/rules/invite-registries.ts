// While other members have live invite links, a person who was locked out of a community can use one to come back.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { hasCommunityPermission } from '../roster/member-permissions.ts';
import { PERMISSIONS } from '../roster/permissions.ts';
import type { ControlState, Hex64 } from '../types.ts';

/**
 * Whether members other than the creator and those in `except` have live invite links. Ignores members who are banned
 * or may no longer invite, whose link lists can remain forever. `openDoor` is the key of the link that is open to
 * everyone; it counts as another member's link even if the creator made it.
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

/** The creator of a link, as long as the link is live. */
export const makerOfLink = (
  { registriesByCreator }: Pick<ControlState, 'registriesByCreator'>,
  linkSigner: Hex64 | undefined,
): Pubkey | undefined =>
  linkSigner === undefined
    ? undefined
    : [...registriesByCreator].find(([, links]) => namesLink(links, linkSigner))?.[0];

const namesLink = (links: readonly string[], linkSigner: Hex64): boolean =>
  links.some((link) => link.toLowerCase() === linkSigner);
