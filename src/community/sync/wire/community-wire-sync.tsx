import { useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { communityFromEntry } from '../list/join-material.ts';
import { useCommunityEntries } from '../list/use-communities.ts';
import { watchForNewKeys } from './check-keys.ts';
import { followStreams, startCommunityWire } from './start-community-wire.ts';
import type { RoomMarks } from './types.ts';
import { useWireChannels } from './use-wire-channels.ts';
import { gatherWirePlanes } from './gather-wire-planes.ts';

interface CommunityWireSyncProps {
  /** Without them every community that isn't paused is followed. */
  readonly marks?: RoomMarks;
}

/** Puts the account's communities on the live subscription for as long as it is mounted. */
export function CommunityWireSync({ marks }: CommunityWireSyncProps): null {
  const self = useCurrentUser().user?.pubkey;
  const communities = useCommunityEntries().flatMap((entry) => communityFromEntry(entry) ?? []);
  const channels = useWireChannels(communities, self, marks);
  const { nostr } = useNostr();
  useEffect(() => (self ? startCommunityWire(self) : undefined), [self]);
  useEffect(() => watchForNewKeys(nostr, communities), [nostr, communities]);
  useEffect(() => {
    // Without the channels the relays would be asked twice.
    if (channels) followStreams({ channels, planes: gatherWirePlanes(communities) });
  }, [channels, communities]);
  return null;
}
