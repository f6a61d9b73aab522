import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

export interface ChannelWish {
  /** The channel that the address names. */
  readonly routed: string | undefined;
  /** The channel that was open last. */
  readonly remembered: string | undefined;
  /** All channels are known, not only those whose keys the account holds itself. */
  readonly isComplete: boolean;
  /** The conversation stands beside the channel list, so there is always one. */
  readonly isDesktop: boolean;
}

/** The channel to show. The one in the address or none: what somebody is writing there is meant for nobody else. */
export function chooseChannel<Channel extends Pick<CommunityChannel, 'idHex'>>(
  channels: readonly Channel[],
  { isComplete, isDesktop, remembered, routed }: ChannelWish,
): Channel | undefined {
  const wanted = routed ?? (isDesktop ? remembered : undefined);
  const found = wanted && channels.find(({ idHex }) => idHex === wanted);
  if (found) return found;
  if (!isComplete) return undefined;
  // The program begins in the main channel, and a community can be without one.
  if (routed) return routed === MAIN_CHANNEL_ID ? channels[0] : undefined;
  return isDesktop ? defaultChannel(channels, remembered) : undefined;
}

/** Where somebody lands who has asked for no channel. */
export const defaultChannel = <Channel extends Pick<CommunityChannel, 'idHex'>>(
  channels: readonly Channel[],
  remembered: string | undefined,
): Channel | undefined =>
  channels.find(({ idHex }) => idHex === remembered) ??
  channels.find(({ idHex }) => idHex === MAIN_CHANNEL_ID) ??
  channels[0];

/** The channel that a hashtag names. The main one also goes by `mainName`, which everybody reads above it. */
export function channelOfHashtag<Channel extends Pick<CommunityChannel, 'idHex' | 'name'>>(
  channels: readonly Channel[],
  tag: string,
  mainName: string,
): Channel | undefined {
  const slug = slugOf(tag);
  const isNamed = (name: string) => slug !== '' && slugOf(name) === slug;
  return channels.find(({ idHex, name }) => isNamed(name) || (idHex === MAIN_CHANNEL_ID && isNamed(mainName)));
}

/** A hashtag has no blanks: "#show-and-tell" names "Show and tell". */
export const slugOf = (name: string): string => (name.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join('-');
