// Determines whether received keys of private channels are accepted, rejected, or shown to the user.
import { type ChannelId, isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { openPrivateChannelSeal } from '#src/community/protocol/editions/private-channel-seal.ts';
import { type HeldKeyState, newChannelsInBundle } from '#src/community/protocol/invites/channels-in-bundle.ts';
import type { InviteBundle, InviteChannel } from '#src/community/protocol/invites/types.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { canViewChannel } from '#src/community/protocol/rules/channel-access.ts';
import type { ControlState, Hex64 } from '#src/community/protocol/types.ts';

/** If the verdicts for several channels differ, the first of these applies to the whole invite. */
const BY_WEIGHT = [
  'sender-banned',
  'implausible-epoch',
  'key-mismatch',
  'sender-unauthorized',
  'not-entitled',
  'unverified',
  'no-fold',
] as const;

export type CatchUpVerdict = 'adopt' | 'nothing-new' | 'banned' | (typeof BY_WEIGHT)[number];

export interface CatchUpJudgement {
  readonly verdict: CatchUpVerdict;
  /** The channels to which the verdict applies, in lower case. Keys of other channels are ignored. */
  readonly channelIds: readonly Hex64[];
}

/** No channel is rekeyed this often between two visits. */
const MAX_EPOCH_JUMP = 1_024;

/** Whether the user decides. Other keys are accepted, ignored or rejected automatically. */
export const catchUpNeedsUser = (verdict: CatchUpVerdict | undefined): boolean =>
  verdict === 'not-entitled' || verdict === 'sender-unauthorized';

export function catchUpVerdict(
  state: ControlState | undefined,
  me: Pubkey,
  sender: Pubkey,
  bundle: InviteBundle,
  held: HeldKeyState,
): CatchUpJudgement {
  const offered = newChannelsInBundle(held, bundle);
  if (offered.length === 0) return { verdict: 'nothing-new', channelIds: [] };
  if (!state) return { verdict: 'no-fold', channelIds: [] };
  if (state.banned.has(me)) return { verdict: 'banned', channelIds: [] };
  const verdicts = offered.map((channelId) => {
    const channel = bundle.channels.find(({ id }) => id.toLowerCase() === channelId)!;
    return [channelId, channelKeyVerdict(state, me, sender, channel, held.channelEpochs.get(channelId) ?? 0)] as const;
  });
  const verdict =
    (['adopt', ...BY_WEIGHT] as const).find((each) => verdicts.some(([, given]) => given === each)) ?? 'nothing-new';
  return { verdict, channelIds: verdicts.flatMap(([channelId, given]) => (given === verdict ? channelId : [])) };
}

function channelKeyVerdict(
  state: ControlState,
  me: Pubkey,
  sender: Pubkey,
  { epoch, id, key }: InviteChannel,
  heldEpoch: number,
): CatchUpVerdict {
  const { banned, channels, ownerHex: owner, roster } = state;
  const channelId = id.toLowerCase() as ChannelId;
  const channel = channels.get(channelId);
  if (!channel || channel.deleted) return 'no-fold';
  if (!channel.isPrivate) return 'nothing-new';
  if (epoch > heldEpoch + MAX_EPOCH_JUMP) return 'implausible-epoch';
  if (!canViewChannel(roster, owner, me, channelId)) return 'not-entitled';
  if (banned.has(sender)) return 'sender-banned';
  const isManager = hasCommunityPermission(roster, sender, owner, PERMISSIONS.MANAGE_CHANNELS);
  if (!isManager && !canViewChannel(roster, owner, sender, channelId)) return 'sender-unauthorized';
  const { sealed } = channel;
  if (!sealed) return 'adopt';
  if (sealed.epoch !== BigInt(epoch)) return isManager ? 'adopt' : 'unverified';
  const hex = key.toLowerCase();
  const keys = isHex64(hex) && { id: parseHex32(channelId), key: parseHex32(hex), epoch: BigInt(epoch) };
  return keys && openPrivateChannelSeal(sealed, keys) ? 'adopt' : 'key-mismatch';
}
