import { useSyncExternalStore } from 'react';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { quarantineRevision, storedQuarantine, subscribeQuarantine } from './quarantine.ts';

const NONE: ReadonlySet<string> = new Set();

/** Returns a lookup for messages already recognised as spam, by channel. The function changes when they do. */
export function useQuarantines(
  communityIdHex: CommunityId | undefined,
): (channelIdHex: ChannelId) => ReadonlySet<string> {
  const revision = useSyncExternalStore(subscribeQuarantine, quarantineRevision);
  return lookupAt(revision, communityIdHex);
}

/**
 * The stored values are read from memory. The unused revision argument makes the compiler create a new lookup when they
 * change.
 */
const lookupAt = (_revision: number, communityIdHex: CommunityId | undefined) => (channelIdHex: ChannelId) =>
  communityIdHex ? storedQuarantine(communityIdHex, channelIdHex) : NONE;
