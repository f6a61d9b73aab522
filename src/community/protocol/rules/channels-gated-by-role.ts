import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Hex64, Roster } from '../types.ts';
import { canViewChannel } from './channel-access.ts';

interface GatedChannel {
  readonly idHex: ChannelId;
  /** Whether this account has the channel's key. */
  readonly heldByMe: boolean;
}

/** The private channels that the member can see only with this role. */
export function channelsGatedByRole(
  roster: Roster,
  owner: Pubkey,
  member: Pubkey,
  roleId: Hex64,
  channels: readonly GatedChannel[],
): { readonly held: readonly ChannelId[]; readonly unheld: readonly ChannelId[] } {
  const gated = channels.filter(
    ({ idHex }) =>
      canViewChannel(roster, owner, member, idHex, { withRoleIds: [roleId] }) &&
      !canViewChannel(roster, owner, member, idHex, { withoutRoleIds: [roleId] }),
  );
  const idsOf = (heldByMe: boolean) => gated.filter((channel) => channel.heldByMe === heldByMe).map((c) => c.idHex);
  return { held: idsOf(true), unheld: idsOf(false) };
}
