import { useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { communityFromEntry } from '../list/join-material.ts';
import { useCommunityEntries } from '../list/use-community-entries.ts';
import { watchForNewKeys } from './check-keys.ts';
import { followStreams, startCommunityWire } from './start-community-wire.ts';
import type { RoomMarks } from './types.ts';
import { useWireChannels } from './use-wire-channels.ts';
import { gatherWirePlanes } from './gather-wire-planes.ts';

interface CommunityWireSyncProps {
  /** If absent, all communities are followed that aren't paused. */
  readonly marks?: RoomMarks;
}

/** Adds the account's communities to the live subscription while it is mounted. */
export function CommunityWireSync({ marks }: CommunityWireSyncProps): null {
  const self = useCurrentUser().user?.pubkey;
  const communities = useCommunityEntries().flatMap((entry) => communityFromEntry(entry) ?? []);
  const channels = useWireChannels(communities, self, marks);
  const { nostr } = useNostr();
  useEffect(() => (self ? startCommunityWire(self) : undefined), [self]);
  useEffect(() => watchForNewKeys(nostr, communities), [nostr, communities]);
  useEffect(() => {
    // Waits for the channels. Otherwise, the relays would be asked twice.
    if (channels) followStreams({ channels, planes: gatherWirePlanes(communities) });
  }, [channels, communities]);
  return null;
}
