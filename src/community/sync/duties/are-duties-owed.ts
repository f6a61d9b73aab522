import type { Pubkey } from '#src/core/contracts/ids.ts';
import { memberHasPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';

/** Whether this account may have to pass on keys. `true` until the state is known. */
export function areDutiesOwed(
  state: ControlState | undefined,
  { privateChannels }: Pick<Community, 'privateChannels'>,
  me: Pubkey,
): boolean {
  if (!state) return true;
  if (!state.rankedRoster) return false;
  const { banned, channels, ownerHex, roster, writers } = state;
  return (
    privateChannels.length > 0 ||
    [...channels.values()].some(({ deleted, isPrivate }) => isPrivate && !deleted) ||
    (writers?.size ?? 0) > 0 ||
    me === ownerHex ||
    // Members who can ban may have to restore a ban that lost against a concurrent one.
    (!banned.has(me) &&
      [PERMISSIONS.MANAGE_CHANNELS, PERMISSIONS.BAN].some((bits) => memberHasPermission(roster, me, bits)))
  );
}
