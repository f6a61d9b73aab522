// What an invite offers to existing members: keys of channels that they can't read yet.
import type { Hex64 } from '../types.ts';
import type { InviteBundle, InviteChannel } from './types.ts';

/** The keys that a member holds. Maps are keyed by the channel's id in lower case. */
export interface HeldKeyState {
  readonly rootEpoch: number;
  readonly communityRoot: string;
  readonly controlPk?: string;
  readonly channelEpochs: ReadonlyMap<Hex64, number>;
  /** The member can't read epochs before these. */
  readonly channelCuts: ReadonlyMap<Hex64, number>;
}

interface ChannelEpoch {
  readonly id: string;
  readonly epoch: number;
}

/** The part of a community list entry that is needed here. */
export interface HeldEntry {
  readonly current: {
    readonly root_epoch: number;
    readonly community_root: string;
    readonly control_pk?: string;
    readonly channels?: readonly ChannelEpoch[];
  };
  readonly channel_cuts?: readonly ChannelEpoch[];
}

export function heldKeyState({ channel_cuts: cuts, current }: HeldEntry): HeldKeyState {
  const { channels, community_root, control_pk, root_epoch } = current;
  return {
    rootEpoch: root_epoch,
    communityRoot: community_root,
    ...(control_pk && { controlPk: control_pk }),
    channelEpochs: epochsById(channels),
    channelCuts: epochsById(cuts),
  };
}

/**
 * The channels for which the bundle has a missing or newer key. Empty unless the bundle is for the root that the member
 * holds.
 */
export function newChannelsInBundle(held: HeldKeyState | undefined, bundle: InviteBundle): Hex64[] {
  const isOfHeldRoot =
    held !== undefined &&
    isSameKey(bundle.community_root, held.communityRoot) &&
    isSameKey(bundle.control_pk, held.controlPk) &&
    bundle.root_epoch === held.rootEpoch;
  if (!isOfHeldRoot) return [];
  return bundle.channels
    .filter((channel) => !isRootKeyChannel(channel, bundle))
    .map(({ epoch, id }) => ({ epoch, id: id.toLowerCase() }))
    .filter(({ epoch, id }) => epoch >= (held.channelCuts.get(id) ?? 0) && epoch > (held.channelEpochs.get(id) ?? -1))
    .map(({ id }) => id);
}

export const bundleOffersNewChannels = (held: HeldKeyState | undefined, bundle: InviteBundle): boolean =>
  newChannelsInBundle(held, bundle).length > 0;

/** All members can read such a channel; it doesn't have its own key. */
export const isRootKeyChannel = (
  { key }: Pick<InviteChannel, 'key'>,
  { community_root }: Pick<InviteBundle, 'community_root'>,
): boolean => isSameKey(key, community_root);

const epochsById = (channels: readonly ChannelEpoch[] | undefined): ReadonlyMap<Hex64, number> =>
  new Map((Array.isArray(channels) ? channels : []).map(({ epoch, id }: ChannelEpoch) => [id.toLowerCase(), epoch]));

const isSameKey = (a: string | null | undefined, b: string | null | undefined): boolean =>
  a?.toLowerCase() === b?.toLowerCase();
