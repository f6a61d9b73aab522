// Whom the community knows, and until when. A name costs nothing, and whoever was locked out still has the keys of that time:
// with them anybody can join in the old guestbook, on any day. What only holders of a newer root could have written is proof.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { GUESTBOOK_SNAPSHOT_KIND } from '../kinds.ts';
import type { Community, Epoch, PlainRumor } from '../types.ts';
import { parseSnapshotMembers, parseSnapTag } from './guestbook-entries.ts';
import { guestbookAuthorityMap, heldGuestbookStreamKeys } from './guestbook-stream-keys.ts';
import { isWholeList } from './latest-guestbook-states.ts';

/** The newest root that each person is known to have been given. */
export interface GivenRoots extends Pick<ReadonlyMap<Pubkey, Epoch>, 'get' | 'has'> {
  /** Whether a list that has not been read may name somebody. Without it, all have been read. */
  readonly isOpen?: (member: Pubkey) => boolean;
}

const NOBODY: ReadonlySet<Pubkey> = new Set();

/**
 * By the lists of those who have founded the roots, and by what people write in the present guestbook. A founder who was
 * banned keeps the old keys and could go on adding names to an old list, so that one counts for nothing. `before`: what
 * follows from the other rumors.
 */
export function givenRoots(
  community: Community,
  rumors: readonly PlainRumor[],
  banned = NOBODY,
  before?: ReadonlyMap<Pubkey, Epoch>,
): ReadonlyMap<Pubkey, Epoch> {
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
    if (streamPk !== live.pk && banned.has(author)) continue;
    const epoch = epochOf.get(streamPk) ?? rootEpoch;
    for (const member of parseSnapshotMembers(content)) give(member, epoch);
  }
  return given;
}

/** Whether the list of the present root has come. Until then somebody who seems to be a stranger may be on it. */
export function isPresentListWhole(community: Community, rumors: readonly PlainRumor[]): boolean {
  const { live } = guestbookAuthorityMap(community);
  if (!live.refounder) return true;
  const parts = rumors.filter(
    ({ author, kind, streamPk }) =>
      kind === GUESTBOOK_SNAPSHOT_KIND && streamPk === live.pk && author === live.refounder,
  );
  return isWholeList(parts.flatMap(({ tags }) => parseSnapTag(tags) ?? []));
}
