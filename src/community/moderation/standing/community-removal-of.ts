import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { GuestbookEntry } from '#src/community/protocol/guestbook/types.ts';
import type { CommunityRemoval } from '#src/community/sync/list/types.ts';

export interface OwnStanding {
  readonly selfHex: Pubkey;
  readonly ownerHex: Pubkey | undefined;
  readonly banned: boolean;
  /** When the ban list was last changed, in unix seconds. */
  readonly banlistHeadAtSecs: number | undefined;
  /** The member's latest guestbook entry. */
  readonly guestbook: Pick<GuestbookEntry, 'state' | 'ms'> | undefined;
  /** When the account last joined the community. Earlier events don't matter any more. */
  readonly addedAtMs: number | undefined;
}

/** Why the member was removed from the community; `undefined` if they weren't. Always `undefined` for the owner. */
export function communityRemovalOf(standing: OwnStanding): CommunityRemoval | undefined {
  const { addedAtMs, banlistHeadAtSecs, banned, ownerHex, selfHex } = standing;
  if (addedAtMs === undefined || selfHex === ownerHex) return undefined;
  if (banned && banlistHeadAtSecs !== undefined && banlistHeadAtSecs * 1000 > addedAtMs) return 'ban';
  return kickedSince(standing) ? 'kick' : undefined;
}

/** Whether the member was kicked after last joining. */
export const kickedSince = ({
  addedAtMs,
  guestbook,
  ownerHex,
  selfHex,
}: Omit<OwnStanding, 'banned' | 'banlistHeadAtSecs'>): boolean =>
  addedAtMs !== undefined && selfHex !== ownerHex && guestbook?.state === 'kick' && guestbook.ms > addedAtMs;
