// Whom the community knows, and until when. A name costs nothing, and whoever was locked out still has the keys of that time:
// with them anybody can join in the old guestbook, on any day. What only holders of a newer root could have written is proof.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { GUESTBOOK_SNAPSHOT_KIND } from '../kinds.ts';
import type { Community, Epoch, PlainRumor } from '../types.ts';
import { parseSnapshotMembers, parseSnapTag } from './guestbook-entries.ts';
import { guestbookAuthorityMap, heldGuestbookStreamKeys } from './guestbook-stream-keys.ts';

/** The newest root that each person is known to have been given. */
export type GivenRoots = ReadonlyMap<Pubkey, Epoch>;

/**
 * By the lists of those who have founded the roots, and by what people write in the present guestbook. `before`: what follows
 * from the other rumors.
 */
export function givenRoots(community: Community, rumors: readonly PlainRumor[], before?: GivenRoots): GivenRoots {
  const { heldRoots, owner, rootEpoch } = community;
  const { authorityOf, live } = guestbookAuthorityMap(community);
  const epochOf = new Map(heldGuestbookStreamKeys(community).map(({ pk }, at) => [pk, heldRoots[at]?.epoch ?? 0n]));
  const given = new Map<Pubkey, Epoch>(before ?? [[owner, rootEpoch]]);
  const give = (member: Pubkey, epoch: Epoch) => {
    if (epoch > (given.get(member) ?? -1n)) given.set(member, epoch);
  };
  for (const { author, content, kind, streamPk, tags } of rumors) {
    if (!streamPk) continue;
    if (streamPk === live.pk) give(author, rootEpoch);
    if (kind !== GUESTBOOK_SNAPSHOT_KIND || authorityOf.get(streamPk) !== author || !parseSnapTag(tags)) continue;
    const epoch = epochOf.get(streamPk) ?? rootEpoch;
    for (const member of parseSnapshotMembers(content)) give(member, epoch);
  }
  return given;
}
