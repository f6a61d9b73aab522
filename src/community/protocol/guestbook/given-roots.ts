// Determines who is known to have been a member, and until when. Anyone can create a new name, and people who were
// locked out still have the keys of their time: with those, anyone can join in the old guestbook, on any date. So only
// what holders of a newer root have written is proof.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { GUESTBOOK_SNAPSHOT_KIND } from '../kinds.ts';
import type { Community, Epoch, PlainRumor } from '../types.ts';
import { parseSnapshotMembers, parseSnapTag } from './guestbook-entries.ts';
import { guestbookAuthorityMap, heldGuestbookStreamKeys } from './guestbook-stream-keys.ts';
import { isWholeList } from './latest-guestbook-states.ts';

/** The newest root that each person is known to have received. */
export interface GivenRoots extends Pick<ReadonlyMap<Pubkey, Epoch>, 'get' | 'has'> {
  /** Whether a member list that hasn't been read yet may name the person. If absent, all lists have been read. */
  readonly isOpen?: (member: Pubkey) => boolean;
  /** Whether the person is being looked up in such a list right now. Nothing is shown of them until then. */
  readonly isAwaited?: (member: Pubkey) => boolean;
  /** Whether that is taking long. Until it ends, the person counts as unknown. */
  readonly isLookupLong?: (member: Pubkey) => boolean;
}

const NOBODY: ReadonlySet<Pubkey> = new Set();

/**
 * Based on the member lists by founders of roots, and on entries in the current guestbook. Lists by banned founders are
 * ignored: they still have the old keys and could add names. `before`: what follows from the other rumors. Returned
 * itself if nothing is added.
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
  // Copied only when needed, because there can be thousands.
  let given: Map<Pubkey, Epoch> | undefined;
  const known = before ?? new Map([[owner, rootEpoch]]);
  const give = (member: Pubkey, epoch: Epoch) => {
    if (epoch <= ((given ?? known).get(member) ?? -1n)) return;
    given ??= new Map(known);
    given.set(member, epoch);
  };
  for (const { author, content, kind, streamPk, tags } of rumors) {
    if (!streamPk) continue;
    if (streamPk === live.pk) give(author, rootEpoch);
    if (kind !== GUESTBOOK_SNAPSHOT_KIND || authorityOf.get(streamPk) !== author || !parseSnapTag(tags)) continue;
    if (streamPk !== live.pk && banned.has(author)) continue;
    const epoch = epochOf.get(streamPk) ?? rootEpoch;
    for (const member of parseSnapshotMembers(content)) give(member, epoch);
  }
  return given ?? known;
}

/**
 * Adds everybody who has written in the current guestbook, for the time until its member list is complete. `given`:
 * what was known under the root before.
 */
export function withNewcomers(
  given: GivenRoots,
  community: Community,
  rumors: readonly Pick<PlainRumor, 'author' | 'streamPk'>[],
): GivenRoots {
  const { live } = guestbookAuthorityMap(community);
  const newcomers = new Set(rumors.filter(({ streamPk }) => streamPk === live.pk).map(({ author }) => author));
  if (newcomers.size === 0) return given;
  return {
    ...given,
    get: (member) => (newcomers.has(member) ? community.rootEpoch : given.get(member)),
    has: (member) => newcomers.has(member) || given.has(member),
  };
}

/** Whether the member list of the current root is complete. Until then, people who seem unknown may be on it. */
export function isPresentListWhole(community: Community, rumors: readonly PlainRumor[]): boolean {
  const { live } = guestbookAuthorityMap(community);
  if (!live.refounder) return true;
  const parts = rumors.filter(
    ({ author, kind, streamPk }) =>
      kind === GUESTBOOK_SNAPSHOT_KIND && streamPk === live.pk && author === live.refounder,
  );
  return isWholeList(parts.flatMap(({ tags }) => parseSnapTag(tags) ?? []));
}
