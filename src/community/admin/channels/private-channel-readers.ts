import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { channelPermissions } from '#src/community/protocol/roster/channel-permissions.ts';
import { holdsAll, PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { ControlState } from '#src/community/protocol/types.ts';

/** The members who get the key when `creator` makes the channel private. */
export function privateChannelReaders(
  { banned, ownerHex, roster }: Pick<ControlState, 'banned' | 'ownerHex' | 'roster'>,
  channelId: ChannelId,
  creator: Pubkey,
): Pubkey[] {
  const withCreator = { ...roster, creators: new Map(roster.creators).set(channelId, creator) };
  const named = (roster.overwrites ?? []).flatMap(({ target }) =>
    target.kind === 'member' ? [target.id as Pubkey] : [],
  );
  const candidates = new Set([ownerHex, creator, ...roster.grants.map(({ member }) => member), ...named]);
  return [...candidates].filter(
    (member) =>
      !banned.has(member) &&
      holdsAll(channelPermissions(withCreator, ownerHex, member, channelId, true), PERMISSIONS.VIEW_CHANNEL),
  );
}
