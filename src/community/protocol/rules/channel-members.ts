// Lists who may or may not write in a channel, for moderation screens.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { everyoneCanSend } from '../roster/channel-permissions.ts';
import { hasChannelPermission, holdsSendInChannel } from '../roster/may-send-in-channel.ts';
import { memberHasPermission } from '../roster/member-permissions.ts';
import { canActOnMember, outranks } from '../roster/outranks.ts';
import { PERMISSIONS, holdsAll } from '../roster/permissions.ts';
import type { ControlState, Roster } from '../types.ts';
import { hasActiveWriter } from '../writers/writer-log.ts';

/**
 * The managers of a write-restricted channel's writers. `undefined` if writing isn't restricted or everyone is a
 * manager.
 */
export function channelWriterAllowlist(state: ControlState, channelId: ChannelId): Pubkey[] | undefined {
  const { banned, ownerHex, roster, writers } = state;
  const log = writers?.get(channelId);
  if (!log || !hasActiveWriter(log) || holdsAll(roster.everyone ?? 0n, PERMISSIONS.MANAGE_CHANNELS)) return undefined;
  const managers = roster.grants
    .map(({ member }) => member)
    .filter((member) => !banned.has(member) && memberHasPermission(roster, member, PERMISSIONS.MANAGE_CHANNELS));
  return [...new Set([ownerHex, ...managers])].sort();
}

/** All members who may write in a write-restricted channel. `undefined` if there is no such restriction. */
export function channelWriters(state: ControlState, channelId: ChannelId): Pubkey[] | undefined {
  const managers = channelWriterAllowlist(state, channelId);
  if (!managers || everyoneCanSend(state.roster, channelId)) return undefined;
  const writers = namedMembers(state.roster).filter(
    (member) => !state.banned.has(member) && holdsSendInChannel(state, channelId, member),
  );
  return [...new Set([...managers, ...writers])].sort();
}

/** Members with their own grants or overwrites. All others only have the permissions of @everyone. */
export const namedMembers = (roster: Roster): Pubkey[] => [
  ...new Set([...roster.grants.map(({ member }) => member), ...overwrittenMembers(roster)]),
];

export const overwrittenMembers = ({ overwrites = [] }: Roster): Pubkey[] =>
  overwrites.flatMap(({ target }) => (target.kind === 'member' ? [target.id as Pubkey] : []));

/** Whether the actor may hide the target's messages, in one channel or, without `channelId`, everywhere. */
export function canManageMessagesOf(
  state: ControlState,
  actor: Pubkey,
  target: Pubkey,
  channelId?: ChannelId,
): boolean {
  const { ownerHex, roster } = state;
  if (roster.everyone === undefined || !channelId) {
    return canActOnMember(roster, actor, ownerHex, target, PERMISSIONS.MANAGE_MESSAGES);
  }
  if (target === ownerHex || !outranks(roster, actor, ownerHex, target)) return false;
  return hasChannelPermission(state, channelId, actor, PERMISSIONS.MANAGE_MESSAGES);
}
