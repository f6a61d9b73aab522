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
  const staff = new Set(
    (control?.roster.grants ?? []).flatMap(({ member, roleIds }) => (roleIds.length > 0 ? member : [])),
  );
  return (pubkey) => {
    if (pubkey === (control?.ownerHex ?? community?.owner)) return true;
    if (control?.banned.has(pubkey)) return false;
    return pubkey === me || coalesced?.get(pubkey)?.state === 'join' || staff.has(pubkey);
  };
}
