// Tells readers whether their data from a community's store is still current.
import type { CommunityId } from '#src/core/contracts/ids.ts';

const revisions = new Map<CommunityId, number>();
const reads = new Map<CommunityId, Map<string, Promise<unknown>>>();

/** Incremented before and after each write that can affect earlier results. */
export const storeRevision = (communityIdHex: CommunityId): number => revisions.get(communityIdHex) ?? 0;

export function bumpStoreRevision(communityIdHex: CommunityId): void {
  revisions.set(communityIdHex, storeRevision(communityIdHex) + 1);
  reads.delete(communityIdHex);
}

/** Shares one read between all callers until the store changes. */
export function readOnceARevision<Value>(
  communityIdHex: CommunityId,
  name: string,
  read: () => Promise<Value>,
): Promise<Value> {
  let ofCommunity = reads.get(communityIdHex);
  if (!ofCommunity) reads.set(communityIdHex, (ofCommunity = new Map()));
  const known = ofCommunity.get(name);
  if (known) return known as Promise<Value>;
  const shared = ofCommunity;
  const reading = read();
  shared.set(name, reading);
  reading.catch(() => shared.delete(name));
  return reading;
}

export function resetStoreRevisions(): void {
  revisions.clear();
  reads.clear();
}
