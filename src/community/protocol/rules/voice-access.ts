// Determines who may join a channel's call, speak and share video.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { isTimeoutActive } from '../guestbook/fold-timeouts.ts';
import type { MemberTimeout } from '../guestbook/types.ts';
import { channelPermissions } from '../roster/channel-permissions.ts';
import { holdsAll, PERMISSIONS } from '../roster/permissions.ts';
import type { ControlState } from '../types.ts';
import { canViewChannel } from './channel-access.ts';

export interface VoicePermissions {
  readonly speak: boolean;
  readonly video: boolean;
  /** `false` if the member may not join the call. */
  readonly connect?: false;
  /** Others are made quieter while a priority speaker talks. */
  readonly priority?: true;
}

export type VoicePermissionResolver = (pubkey: string) => VoicePermissions;

/** Allowed for everyone as long as the community's state isn't known. */
export function canJoinVoiceChannel(
  state: ControlState | undefined,
  channelId: ChannelId,
  isPrivate: boolean,
  pubkey: Pubkey,
): boolean {
  if (!state) return true;
  const { banned, ownerHex, roster } = state;
  if (banned.has(pubkey)) return false;
  if (roster.everyone === undefined) return !isPrivate || canViewChannel(roster, ownerHex, pubkey, channelId);
  const bits = PERMISSIONS.VIEW_CHANNEL | PERMISSIONS.CONNECT;
  return holdsAll(channelPermissions(roster, ownerHex, pubkey, channelId, isPrivate), bits);
}

function memberVoicePermissions(
  state: ControlState | undefined,
  channelId: ChannelId,
  isPrivate: boolean,
  member: Pubkey,
  timeouts: ReadonlyMap<Pubkey, MemberTimeout> | undefined,
  nowMs: number,
): VoicePermissions {
  const timeout = timeouts?.get(member);
  if (timeout && isTimeoutActive(timeout, nowMs)) return { speak: false, video: false };
  if (state?.roster.everyone === undefined) return { speak: true, video: true };
  const bits = channelPermissions(state.roster, state.ownerHex, member, channelId, isPrivate);
  return {
    speak: holdsAll(bits, PERMISSIONS.SPEAK),
    video: holdsAll(bits, PERMISSIONS.VIDEO),
    ...(holdsAll(bits, PERMISSIONS.PRIORITY_SPEAKER) && { priority: true }),
  };
}

/** A member who was muted or deafened by moderators. */
interface SilencedMember {
  readonly author: Pubkey;
  readonly serverMuted: boolean;
  readonly serverDeafened: boolean;
}

/** The current permissions of everyone in one call. Deafened members can't hear anyone. */
export function buildVoicePermissionResolver(
  state: ControlState | undefined,
  channelId: ChannelId,
  isPrivate: boolean,
  timeouts: ReadonlyMap<Pubkey, MemberTimeout> | undefined,
  present: readonly SilencedMember[],
  me: Pubkey | undefined,
  nowMs: number,
): VoicePermissionResolver {
  const silenced = new Set<string>(
    present.flatMap(({ author, serverDeafened, serverMuted }) => (serverMuted || serverDeafened ? author : [])),
  );
  const isDeaf = present.some(({ author, serverDeafened }) => author === me && serverDeafened);
  return (key) => {
    const pubkey = key as Pubkey;
    if (!canJoinVoiceChannel(state, channelId, isPrivate, pubkey))
      return { speak: false, video: false, connect: false };
    const permissions = memberVoicePermissions(state, channelId, isPrivate, pubkey, timeouts, nowMs);
    return isDeaf || silenced.has(key) ? { ...permissions, speak: false } : permissions;
  };
}
