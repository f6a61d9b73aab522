import type { Pubkey } from '#src/core/contracts/ids.ts';
import { memberHasPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';

/** Whether there are keys here that this account could have to pass on. While the state isn't known, there may be. */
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
    // Whoever bans writes a ban again that lost against another one.
    (!banned.has(me) &&
      [PERMISSIONS.MANAGE_CHANNELS, PERMISSIONS.BAN].some((bits) => memberHasPermission(roster, me, bits)))
  );
}
