// Permissions of members in a channel, based on the folded state.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlState } from '../types.ts';
import { channelPermissions } from './channel-permissions.ts';
import { memberHasPermission } from './member-permissions.ts';
import { PERMISSIONS, holdsAll } from './permissions.ts';

export function hasChannelPermission(state: ControlState, channelId: ChannelId, member: Pubkey, bits: bigint): boolean {
  const isPrivate = state.channels.get(channelId)?.isPrivate ?? false;
  return holdsAll(channelPermissions(state.roster, state.ownerHex, member, channelId, isPrivate), bits);
}

export const holdsSendInChannel = (state: ControlState, channelId: ChannelId, member: Pubkey): boolean =>
  hasChannelPermission(state, channelId, member, PERMISSIONS.SEND_MESSAGES);

/** Without ranked roles, there is no permission to send, and everyone may. */
export const maySendInChannel = (state: ControlState | undefined, channelId: ChannelId, member: Pubkey): boolean =>
  state?.roster.everyone === undefined || holdsSendInChannel(state, channelId, member);

/** Whether the member decides who writes in restricted channels and hands out the writer keys. */
export const managesWriters = ({ banned, ownerHex, roster }: ControlState, member: Pubkey): boolean =>
  member === ownerHex || (!banned.has(member) && memberHasPermission(roster, member, PERMISSIONS.MANAGE_CHANNELS));
