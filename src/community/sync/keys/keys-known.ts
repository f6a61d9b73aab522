import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';

/**
 * Resolves when it is known whether the keys of these messages have been replaced, and whose messages count under them.
 */
type KeyWait = (rows?: readonly OpenedRumorRow[]) => Promise<void>;

const waits = new Map<CommunityId, KeyWait>();

export const setKeyWait = (communityIdHex: CommunityId, wait: KeyWait): void => void waits.set(communityIdHex, wait);
export const clearKeyWaits = (): void => waits.clear();

/**
 * People who were locked out can go on writing under the old keys, and a device that was offline has no others yet. So
 * it holds back what relays send until it has checked for new keys, for a few seconds at most. Omit `rows` for entries
 * outside of channels.
 */
export const keysKnown = (communityIdHex: CommunityId, rows?: readonly OpenedRumorRow[]): Promise<void> | undefined =>
  waits.get(communityIdHex)?.(rows);
