// Who is in the calls of a community's channels. Calls stand after the community, so they fill this in.
import { createContext, useContext, useSyncExternalStore } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';

export interface ChannelCalls {
  /** Absent as long as nobody can tell who is in a call. */
  readonly isKnown?: true;
  /** The same list while nobody comes or goes. */
  readonly membersOf: (channel: CommunityChannel) => readonly Pubkey[];
  /** Follows this channel's call, and tells of no other. */
  readonly watch: (community: Community, channel: CommunityChannel, onChange: () => void) => Release;
  /** The person has asked for it. */
  readonly join: (community: Community, channel: CommunityChannel) => void;
}

const NOBODY: readonly Pubkey[] = [];

export const ChannelCallsContext = createContext<ChannelCalls>({
  membersOf: () => NOBODY,
  watch: () => () => {},
  join: () => {},
});

export function useChannelCall(community: Community, channel: CommunityChannel) {
  const { join, membersOf, watch } = useContext(ChannelCallsContext);
  const members = useSyncExternalStore(
    (onChange) => watch(community, channel, onChange),
    () => membersOf(channel),
  );
  return { members, join: () => join(community, channel) };
}
