import { useSyncExternalStore } from 'react';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { quarantineRevision, storedQuarantine, subscribeQuarantine } from './quarantine.ts';

const NONE: ReadonlySet<string> = new Set();

/** The messages of each channel that were taken for spam before. The function changes with them. */
export function useQuarantines(
  communityIdHex: CommunityId | undefined,
): (channelIdHex: ChannelId) => ReadonlySet<string> {
  const revision = useSyncExternalStore(subscribeQuarantine, quarantineRevision);
  return lookupAt(revision, communityIdHex);
}

/** What is stored is read from memory, so its revision is an argument: the lookup is kept until that changes. */
const lookupAt = (_revision: number, communityIdHex: CommunityId | undefined) => (channelIdHex: ChannelId) =>
  communityIdHex ? storedQuarantine(communityIdHex, channelIdHex) : NONE;
