// Access to the calls of a community's channels. The folder for calls is above this one, so it provides the value.
import { createContext, useContext, useSyncExternalStore } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';

export interface ChannelCalls {
  /** Only set if it is known who is in a call. */
  readonly isKnown?: true;
  /** Who of `members` is in the channel's call. Returns the same array while its content is unchanged. */
  readonly membersOf: (channel: CommunityChannel, members: readonly Pubkey[]) => readonly Pubkey[];
  /** Watches the call of this channel only. */
  readonly watch: (community: Community, channel: CommunityChannel, onChange: () => void) => Release;
  /** Only call this when the user asks for it. */
  readonly join: (community: Community, channel: CommunityChannel) => void;
}

const NOBODY: readonly Pubkey[] = [];

export const ChannelCallsContext = createContext<ChannelCalls>({
  membersOf: () => NOBODY,
  watch: () => () => {},
  join: () => {},
});

/** `members`: those of the community. */
export function useChannelCall(community: Community, channel: CommunityChannel, members: readonly Pubkey[]) {
  const { join, membersOf, watch } = useContext(ChannelCallsContext);
  const inCall = useSyncExternalStore(
    (onChange) => watch(community, channel, onChange),
    () => membersOf(channel, members),
  );
  return { inCall, join: () => join(community, channel) };
}
