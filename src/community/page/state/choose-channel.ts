import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

export interface ChannelWish {
  /** The channel in the address. */
  readonly routed: string | undefined;
  /** The last open channel. */
  readonly remembered: string | undefined;
  /** Whether all channels are known, not only those whose keys the account has. */
  readonly isComplete: boolean;
  /** On desktops, the conversation is next to the channel list, so a channel is always shown. */
  readonly isDesktop: boolean;
}

/**
 * Determines the channel to show. If the address names a missing channel, none is shown, so that the user doesn't write
 * to the wrong one.
 */
export function chooseChannel<Channel extends Pick<CommunityChannel, 'idHex'>>(
  channels: readonly Channel[],
  { isComplete, isDesktop, remembered, routed }: ChannelWish,
): Channel | undefined {
  const wanted = routed ?? (isDesktop ? remembered : undefined);
  const found = wanted && channels.find(({ idHex }) => idHex === wanted);
  if (found) return found;
  if (!isComplete) return undefined;
  // The app starts with the main channel, which some communities don't have.
  if (routed) return routed === MAIN_CHANNEL_ID ? channels[0] : undefined;
  return isDesktop ? defaultChannel(channels, remembered) : undefined;
}

/** The channel to show when the address names none. */
export const defaultChannel = <Channel extends Pick<CommunityChannel, 'idHex'>>(
  channels: readonly Channel[],
  remembered: string | undefined,
): Channel | undefined =>
  channels.find(({ idHex }) => idHex === remembered) ??
  channels.find(({ idHex }) => idHex === MAIN_CHANNEL_ID) ??
  channels[0];

/** Finds the channel for a hashtag. The main channel is also found by `mainName`, its displayed name. */
export function channelOfHashtag<Channel extends Pick<CommunityChannel, 'idHex' | 'name'>>(
  channels: readonly Channel[],
  tag: string,
  mainName: string,
): Channel | undefined {
  const slug = slugOf(tag);
  const isNamed = (name: string) => slug !== '' && slugOf(name) === slug;
  return channels.find(({ idHex, name }) => isNamed(name) || (idHex === MAIN_CHANNEL_ID && isNamed(mainName)));
}

/** Converts a name to the form used in hashtags: "Show and tell" becomes "show-and-tell". */
export const slugOf = (name: string): string => (name.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join('-');
