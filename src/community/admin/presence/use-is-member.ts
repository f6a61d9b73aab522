import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useGuestbook } from '../guestbook/use-guestbook.ts';

/**
 * Checks membership without considering who posts. Returns a function instead of a list, because there can be thousands
 * of members.
 */
export function useIsMember(community: Community | undefined, me: Pubkey | undefined): (pubkey: Pubkey) => boolean {
  const { data: control } = useControlState(community, false);
  const { coalesced } = useGuestbook(community, { poll: false });
  return (pubkey) => {
    if (pubkey === (control?.ownerHex ?? community?.owner)) return true;
    if (control?.banned.has(pubkey)) return false;
    const holdsRole = () =>
      control?.roster.grants.some(({ member, roleIds }) => member === pubkey && roleIds.length > 0) === true;
    return pubkey === me || coalesced?.get(pubkey)?.state === 'join' || holdsRole();
  };
}
