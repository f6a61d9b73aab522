// Decides to which channels dialogs and shared definitions may refer: those that every member may read.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { moveMessagesAllowed } from '#src/community/protocol/roster/move-messages.ts';
import { memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, holdsAll, PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { CommunityChannel, ControlState, Roster } from '#src/community/protocol/types.ts';

/** `gone`: deleted, or not received yet. */
export type PlaceVerdict = 'shared' | 'closed' | 'gone';

const READING = PERMISSIONS.VIEW_CHANNEL | PERMISSIONS.READ_MESSAGE_HISTORY;

/** Returns a function that judges channels by id. The result is the same for all members. */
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

/** Whether the statistics include the channel. That includes voice channels, but not those that have become private. */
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

/** Whether the member may move others' messages to topics, and edit others' dialogs and hashtags. */
export const hasMoveMessagesRight = (roster: Roster, owner: Pubkey, member: Pubkey | undefined): boolean =>
  member !== undefined && (member === owner || memberRoles(roster, member).some(moveMessagesAllowed));

/** Identifies a message together with its channel, as anybody can claim any id in another channel. */
export const channelMessageKey = (channelId: ChannelId | string, messageId: string): string =>
  `${channelId}:${messageId}`;
