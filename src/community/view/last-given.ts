// The member list of a new root arrives after its key. Until then, the previous one is used. Otherwise, messages by
// people who were locked out would be shown for that time.
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { type GivenRoots, withNewcomers } from '#src/community/protocol/guestbook/given-roots.ts';
import type { GuestbookStates } from '#src/community/protocol/guestbook/types.ts';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';
import { type HeldAuthors, holdBack, isHeld, isLookupLong } from '#src/community/sync/control/planes/held-authors.ts';
import { foldOnce } from './fold-once.ts';

const givenBefore = new Map<CommunityId, GivenRoots>();

/** `members`: what the guestbook says. The first root has no list, because everybody joins by themselves. */
export function lastGiven(
  { idHex, owner, rootEpoch }: Community,
  given: GivenRoots | undefined,
  members: GuestbookStates | undefined,
): GivenRoots | undefined {
  registerExitReset('member lists', () => givenBefore.clear());
  const isFirst = rootEpoch === 0n;
  const known = given ?? (isFirst && members ? firstMembers(members, owner, idHex) : undefined);
  if (known) givenBefore.set(idHex, known);
  return isFirst ? given : (known ?? givenBefore.get(idHex));
}

/** The new list may name others too, so they wait for it. */
const firstMembers = foldOnce((members: GuestbookStates, owner: Pubkey, idHex: CommunityId): GivenRoots => ({
  get: () => undefined,
  has: (author) => author === owner || members.get(author)?.state === 'join',
  isOpen(author) {
    holdBack(idHex, author, true);
    return true;
  },
}));

/** `isWalked`: the relays have no more of the guestbook, so the new list may never be complete. */
export function withoutNewList(
  last: GivenRoots,
  community: Community,
  rumors: readonly PlainRumor[],
  held: HeldAuthors,
  isWalked: boolean,
): GivenRoots {
  const given = withNewcomers(last, community, rumors);
  const { isOpen } = given;
  if (!isOpen) return given;
  return {
    get: (author) => given.get(author),
    has: (author) => given.has(author),
    isOpen,
    isAwaited: (author) => isHeld(held, author),
    isLookupLong: (author) => !isWalked && isLookupLong(held, author),
  };
}
