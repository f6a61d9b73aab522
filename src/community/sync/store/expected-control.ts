// A new community's control entries are only stored after its first messages are shown. Until then, they are kept here
// for everybody who reads the store.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';

const expected = new Map<CommunityId, Set<readonly PlainRumor[]>>();

/** Until the release, they count as stored. */
export function expectControlRumors(communityIdHex: CommunityId, rumors: readonly PlainRumor[]): Release {
  const parts = expected.get(communityIdHex) ?? new Set();
  expected.set(communityIdHex, parts.add(rumors));
  return () => {
    parts.delete(rumors);
    if (parts.size === 0) expected.delete(communityIdHex);
  };
}

export const expectedControlRumors = (communityIdHex: CommunityId): readonly PlainRumor[] =>
  [...(expected.get(communityIdHex) ?? [])].flat();
