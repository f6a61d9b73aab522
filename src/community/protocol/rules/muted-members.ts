import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { areHeldByAll, everyoneCanSend } from '../roster/channel-permissions.ts';
import { holdsSendInChannel } from '../roster/may-send-in-channel.ts';
import { memberRoles } from '../roster/member-permissions.ts';
import { PERMISSIONS } from '../roster/permissions.ts';
import type { ControlState } from '../types.ts';
import { namedMembers, overwrittenMembers } from './channel-members.ts';

/**
 * Cached per state: several components need it for each channel on every change, and there can be thousands of members.
 */
const muted = new WeakMap<ControlState, Map<ChannelId, readonly Pubkey[]>>();

/** Members who may not write although everyone else may. */
export function channelMutedMembers(state: ControlState, channelId: ChannelId): readonly Pubkey[] {
  const ofState = muted.get(state) ?? new Map<ChannelId, readonly Pubkey[]>();
  muted.set(state, ofState);
  const members = ofState.get(channelId) ?? findMutedMembers(state, channelId);
  ofState.set(channelId, members);
  return members;
}

function findMutedMembers(state: ControlState, channelId: ChannelId): Pubkey[] {
  const { ownerHex, roster } = state;
  if (roster.everyone === undefined || !everyoneCanSend(roster, channelId)) return [];
  const isPrivate = state.channels.get(channelId)?.isPrivate ?? false;
  if (!isPrivate && areHeldByAll(roster, channelId, PERMISSIONS.VIEW_CHANNEL | PERMISSIONS.SEND_MESSAGES)) return [];
  // Members with the same roles are alike, unless a rule names them. There can be thousands.
  const named = new Set([...overwrittenMembers(roster), roster.creators?.get(channelId)]);
  const alike = new Map<string, boolean>();
  const mayWrite = (member: Pubkey) => {
    if (named.has(member)) return holdsSendInChannel(state, channelId, member);
    const roles = String(memberRoles(roster, member).map(({ roleId }) => roleId));
    const known = alike.get(roles) ?? holdsSendInChannel(state, channelId, member);
    alike.set(roles, known);
    return known;
  };
  return namedMembers(roster)
    .filter((member) => member !== ownerHex && !mayWrite(member))
    .sort();
}
