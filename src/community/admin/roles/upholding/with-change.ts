// The members' rights after a change that isn't published yet.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlState, Grant, Hex64, Role } from '#src/community/protocol/types.ts';
import { applyPublishedEditions } from '../ranked/apply-published-editions.ts';
import { planMoveRole, type RoleMove } from '../ranked/plan-move-role.ts';
import type { RankedEdit } from '../ranked/ranked-edit.ts';

const withRoster = (state: ControlState, changed: Partial<ControlState['roster']>): ControlState => ({
  ...state,
  roster: { ...state.roster, ...changed },
});

export function withGrant(state: ControlState, grant: Grant): ControlState {
  const others = state.roster.grants.filter(({ member }) => member !== grant.member);
  return withRoster(state, { grants: [...others, grant] });
}

export const withRole = (state: ControlState, role: Role): ControlState =>
  withRoster(state, { roles: [...state.roster.roles.filter(({ roleId }) => roleId !== role.roleId), role] });

export const withoutRole = (state: ControlState, roleId: Hex64): ControlState =>
  withRoster(state, { roles: state.roster.roles.filter((role) => role.roleId !== roleId) });

export const withMoves = (edit: RankedEdit, moves: readonly RoleMove[]): ControlState =>
  moves.reduce((state, { index, roleId }) => {
    const { rank } = planMoveRole({ ...edit, state }, roleId, index);
    return applyPublishedEditions(state, [], { roleId, rank });
  }, edit.state);

export function withPrivateChannel(state: ControlState, channelId: ChannelId, creator: Pubkey): ControlState {
  const channel = state.channels.get(channelId);
  if (!channel) return state;
  return {
    ...withRoster(state, { creators: new Map(state.roster.creators).set(channelId, creator) }),
    channels: new Map(state.channels).set(channelId, { ...channel, isPrivate: true }),
  };
}

export const withSync = (state: ControlState, channelId: ChannelId, categoryId: Hex64): ControlState =>
  withRoster(state, { syncs: new Map(state.roster.syncs).set(channelId, categoryId) });
