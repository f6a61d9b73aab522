import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlState } from '#src/community/protocol/types.ts';

export type ReasonToLeave = 'banned' | 'kicked' | 'blocked' | 'removed' | 'channel-gone' | 'may-not-join';

export interface CallMembership {
  readonly isBanned: boolean;
  readonly isKicked: boolean;
  /** By the operator of this deployment. */
  readonly isBlocked: boolean;
  /** Calls that are in progress when the community is dissolved may continue. */
  readonly isDissolved: boolean;
  /** Undefined while the account's list of communities is loading. */
  readonly isMember: boolean | undefined;
  /** Undefined while the community's channels are loading. */
  readonly hasChannel: boolean | undefined;
  /** According to the member's roles. */
  readonly mayJoin: boolean;
}

/** Why a member must leave a channel's call; `undefined` if they may stay. */
export function reasonToLeave(membership: CallMembership): ReasonToLeave | undefined {
  if (membership.isBanned) return 'banned';
  if (membership.isKicked) return 'kicked';
  if (membership.isBlocked) return 'blocked';
  if (membership.isDissolved) return undefined;
  if (membership.isMember === false) return 'removed';
  if (membership.hasChannel === false) return 'channel-gone';
  return membership.mayJoin ? undefined : 'may-not-join';
}

/** Ignores bans from before the member was readmitted. `joinedMs` is when the account joined the community. */
export function isBannedSinceJoin(
  state: Pick<ControlState, 'banned' | 'bannedAt' | 'ownerHex'> | undefined,
  member: Pubkey | undefined,
  joinedMs: number | undefined,
): boolean {
  if (!state || !member || joinedMs === undefined || member === state.ownerHex || !state.banned.has(member))
    return false;
  return (state.bannedAt.get(member) ?? 0) * 1000 > joinedMs;
}
