import { citesCurrentGrant } from '#src/community/protocol/authority.ts';
import type { NicknameContext } from '#src/community/protocol/guestbook/fold-nicknames.ts';
import type { TimeoutContext } from '#src/community/protocol/guestbook/fold-timeouts.ts';
import {
  guestbookAuthorities,
  guestbookAuthorityMap,
} from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import type { GuestbookContext } from '#src/community/protocol/guestbook/types.ts';
import { canActOnMember, canSetNickname } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';

/** The options for folding a community's guestbook. Kicks don't count in a dissolved community. */
export function guestbookCoalesceOptions(
  community: Community,
  state: ControlState | undefined,
  nowMs: number,
  dissolvedAtMs?: number,
): GuestbookContext {
  const { authorityOf, former, live } = guestbookAuthorityMap(community);
  return {
    live,
    former,
    snapshotAuthorityOf: authorityOf,
    snapshotAuthorities: guestbookAuthorities(community),
    nowMs,
    ...(state && { banned: state.banned }),
    canKick: (author, target, authority, ms) => {
      if (!state || ms > (dissolvedAtMs ?? Number.POSITIVE_INFINITY)) return false;
      const { ownerHex, roster } = state;
      const mayRemove = [PERMISSIONS.KICK, PERMISSIONS.BAN].some((bits) =>
        canActOnMember(roster, author, ownerHex, target, bits),
      );
      return mayRemove && citesCurrentGrant(state, community.id, author, authority);
    },
  };
}

/** Determines whose time-outs and nicknames count in this community. */
export function guestbookRights(
  state: ControlState,
  communityId: Uint8Array,
): Pick<TimeoutContext, 'mayTimeout'> & Pick<NicknameContext, 'mayName'> {
  const { ownerHex, roster } = state;
  return {
    mayTimeout: (author, target, authority) =>
      canActOnMember(roster, author, ownerHex, target, PERMISSIONS.MODERATE_MEMBERS) &&
      citesCurrentGrant(state, communityId, author, authority),
    mayName: (author, target, authority) =>
      canSetNickname(roster, author, ownerHex, target) &&
      (author === target || citesCurrentGrant(state, communityId, author, authority)),
  };
}
