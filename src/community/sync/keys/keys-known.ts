import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';

/** Resolves when it is known whether the keys of these messages have been replaced, and who has a say under them. */
type KeyWait = (rows?: readonly OpenedRumorRow[]) => Promise<void>;

const waits = new Map<CommunityId, KeyWait>();

export const setKeyWait = (communityIdHex: CommunityId, wait: KeyWait): void => void waits.set(communityIdHex, wait);
export const clearKeyWaits = (): void => waits.clear();

/**
 * Somebody who was locked out goes on writing under the old keys, and a device that comes back has no others yet. So what
 * relays send it waits until it knows better, for some seconds at most. Without `rows` for what stands beside the channels.
 */
export const keysKnown = (communityIdHex: CommunityId, rows?: readonly OpenedRumorRow[]): Promise<void> | undefined =>
  waits.get(communityIdHex)?.(rows);
