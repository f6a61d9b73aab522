import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { currentMembers } from '#src/community/protocol/guestbook/latest-guestbook-states.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { deriveGuestbookState, type GuestbookState } from '#src/community/sync/control/derive-guestbook-state.ts';
import { loadStoredGuestbook } from './guestbook-rumors-query.ts';
import { useGuestbook } from './use-guestbook.ts';

/** `firstPostedMs`: when each person was first seen posting, in milliseconds. Some members never published a join. */
export function useGuestbookMembers(community: Community | undefined, firstPostedMs: ReadonlyMap<Pubkey, number>) {
  const { coalesced, history, refound } = useGuestbook(community);
  const { data: controlState } = useControlState(community);
  return { members: membersOf({ coalesced, refound }, controlState, firstPostedMs), coalesced, history, refound };
}

/** Like `useGuestbookMembers`, but only from data on this device, for tasks that can't wait for relays. */
export async function loadGuestbookMembers(
  community: Community,
  controlState: ControlState | undefined,
): Promise<Set<Pubkey>> {
  const rumors = await loadStoredGuestbook(community);
  return membersOf(deriveGuestbookState(community, rumors, controlState, undefined, nowMs()), controlState, new Map());
}

const membersOf = (
  { coalesced = new Map(), refound }: Partial<Pick<GuestbookState, 'coalesced' | 'refound'>>,
  controlState: ControlState | undefined,
  firstPostedMs: ReadonlyMap<Pubkey, number>,
): Set<Pubkey> =>
  currentMembers(coalesced, firstPostedMs, controlState?.banned ?? new Set(), controlState?.bannedAt, refound);
