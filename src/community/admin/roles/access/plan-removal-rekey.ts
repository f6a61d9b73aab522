// Plans which private channels need a new key when members lose a role or leave, and who gets it.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { canViewChannel } from '#src/community/protocol/rules/channel-access.ts';
import type { Community, ControlState, Role, Roster } from '#src/community/protocol/types.ts';

export interface PrivateChannelRef {
  readonly idHex: ChannelId;
  /** Whether this account has the key and can therefore rotate it. */
  readonly heldByMe: boolean;
}

export interface ChannelRekeyPlan {
  readonly channelIdHex: ChannelId;
  readonly heldByMe: boolean;
  readonly keep: readonly Pubkey[];
  readonly removed: readonly Pubkey[];
}

const NOBODY: ReadonlySet<Pubkey> = new Set();

export function listPrivateChannels(
  { privateChannels }: Pick<Community, 'privateChannels'>,
  { channels }: Pick<ControlState, 'channels'>,
): readonly PrivateChannelRef[] {
  const held = new Set(privateChannels.map(({ id }) => bytesToHex(id)));
  return [...channels.values()]
    .filter(({ deleted, isPrivate }) => isPrivate && !deleted)
    .map(({ channelIdHex }) => ({ idHex: channelIdHex, heldByMe: held.has(channelIdHex) }));
}

/**
 * `undefined` if the role gives no access to a channel, or if everyone who loses it keeps access through another role.
 */
export function planRoleRevocationRekey(
  roster: Roster,
  owner: Pubkey,
  { roleId, scope }: Pick<Role, 'roleId' | 'scope'>,
  losingMembers: readonly Pubkey[],
  channels: readonly PrivateChannelRef[],
  excluded = NOBODY,
): ChannelRekeyPlan | undefined {
  const scoped = scope.kind === 'channel' ? scope.channelId.toLowerCase() : undefined;
  const channel = channels.find(({ idHex }) => idHex === scoped);
  if (!channel) return undefined;
  const losing = new Set(losingMembers);
  const viewsAfter = (member: Pubkey): boolean => {
    const overlay = losing.has(member) ? { withoutRoleIds: [roleId] } : undefined;
    return canViewChannel(roster, owner, member, channel.idHex, overlay);
  };
  const removed = [...losing].filter((member) => !viewsAfter(member));
  if (removed.length === 0) return undefined;
  const keep = [...new Set([...granteesOf(roster), owner])].filter(
    (member) => !excluded.has(member) && viewsAfter(member),
  );
  return { channelIdHex: channel.idHex, heldByMe: channel.heldByMe, keep, removed };
}

/** One plan per channel that a removed member could see. `extraMembers` can see it without having a role. */
export function planMemberRemovalRekey(
  roster: Roster,
  owner: Pubkey,
  removedMembers: readonly Pubkey[],
  channels: readonly PrivateChannelRef[],
  excluded = NOBODY,
  extraMembers: readonly Pubkey[] = [],
): readonly ChannelRekeyPlan[] {
  const leaving = new Set(removedMembers);
  const overwritten = (roster.overwrites ?? []).flatMap(({ target }) =>
    target.kind === 'member' ? (target.id as Pubkey) : [],
  );
  const staying = [...new Set([...granteesOf(roster), ...extraMembers, ...overwritten, owner])].filter(
    (member) => !leaving.has(member) && !excluded.has(member),
  );
  return channels.flatMap(({ heldByMe, idHex }) => {
    const views = (member: Pubkey) => canViewChannel(roster, owner, member, idHex);
    const removed = [...leaving].filter(views);
    return removed.length > 0 ? { channelIdHex: idHex, heldByMe, keep: staying.filter(views), removed } : [];
  });
}

const granteesOf = ({ grants }: Roster): readonly Pubkey[] => grants.map(({ member }) => member);
