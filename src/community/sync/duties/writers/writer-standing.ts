// Determines who writes in a restricted channel and who manages its keys.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { everyoneCanSend } from '#src/community/protocol/roster/channel-permissions.ts';
import { holdsSendInChannel, managesWriters } from '#src/community/protocol/roster/may-send-in-channel.ts';
import type { ControlState } from '#src/community/protocol/types.ts';

export interface WriterStanding {
  readonly isRestricted: boolean;
  readonly writes: (member: Pubkey) => boolean;
  readonly manages: (member: Pubkey) => boolean;
  /** Whether the member may not write there, regardless of membership. */
  readonly isBarred: (member: Pubkey) => boolean;
}

/** `joined`: the members according to the guestbook. */
export function writerStanding(
  control: ControlState,
  channelId: ChannelId,
  joined: ReadonlySet<Pubkey>,
): WriterStanding {
  const { banned, ownerHex, roster } = control;
  const isMember = (member: Pubkey) => member === ownerHex || joined.has(member);
  const isBarred = (member: Pubkey) => banned.has(member) || !holdsSendInChannel(control, channelId, member);
  return {
    isRestricted: !everyoneCanSend(roster, channelId),
    isBarred,
    writes: (member) => isMember(member) && !isBarred(member),
    manages: (member) => isMember(member) && managesWriters(control, member),
  };
}
