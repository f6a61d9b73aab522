// Topics, dialogs and shared definitions lead only where every member may read.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { moveMessagesAllowed } from '#src/community/protocol/roster/move-messages.ts';
import { memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, holdsAll, PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { CommunityChannel, ControlState, Roster } from '#src/community/protocol/types.ts';

/** `gone`: nobody has it any more, or it has not come yet. */
export type PlaceVerdict = 'shared' | 'closed' | 'gone';

const READING = PERMISSIONS.VIEW_CHANNEL | PERMISSIONS.READ_MESSAGE_HISTORY;

/** Judges channels by their ids. What one of them may show is the same for all members. */
export function judgePlaces(
  channels: readonly CommunityChannel[],
  control: ControlState,
): (channelId: string) => PlaceVerdict {
  const shown = new Map<string, CommunityChannel>(channels.map((channel) => [channel.idHex, channel]));
  const verdicts = new Map<string, PlaceVerdict>();
  const judge = (channelId: string): PlaceVerdict => {
    const channel = shown.get(channelId);
    if (channel) return isShareableChannel(channel, control) ? 'shared' : 'closed';
    const folded = control.channels.get(channelId);
    return folded && !folded.deleted ? 'closed' : 'gone';
  };
  return (channelId) => {
    const known = verdicts.get(channelId) ?? judge(channelId);
    verdicts.set(channelId, known);
    return known;
  };
}

function isShareableChannel(channel: CommunityChannel, { roster }: ControlState): boolean {
  if (channel.isPrivate || channel.view === 'voice') return false;
  if (roster.everyone !== undefined && !holdsAll(roster.everyone, READING)) return false;
  return !isDeniedToSome(channel, roster, READING);
}

/** Statistics count what goes on there. Calls count too, and channels that are being closed don't. */
export function isPublicChannel(channel: CommunityChannel, roster: Roster | undefined): boolean {
  if (!roster || channel.isPrivate || channel.publicUntil !== undefined) return false;
  const needed =
    PERMISSIONS.VIEW_CHANNEL | (channel.view === 'voice' ? PERMISSIONS.CONNECT : PERMISSIONS.READ_MESSAGE_HISTORY);
  return holdsAll(roster.everyone ?? DEFAULT_EVERYONE_PERMISSIONS, needed) && !isDeniedToSome(channel, roster, needed);
}

function isDeniedToSome({ categoryId, idHex }: CommunityChannel, roster: Roster, bits: bigint): boolean {
  const scopes = [idHex, categoryId, roster.syncs?.get(idHex)];
  return roster.overwrites?.some(({ deny, scope }) => scopes.includes(scope) && (deny & bits) !== 0n) === true;
}

/** They put messages of others under topics, and change dialogs and hashtags of others. */
export const hasMoveMessagesRight = (roster: Roster, owner: Pubkey, member: Pubkey | undefined): boolean =>
  member !== undefined && (member === owner || memberRoles(roster, member).some(moveMessagesAllowed));

/** A message counts with its channel: ids alone can be claimed for any. */
export const placedKey = (channelId: ChannelId | string, messageId: string): string => `${channelId}:${messageId}`;
