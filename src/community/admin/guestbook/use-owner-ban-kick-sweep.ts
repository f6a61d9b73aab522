import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { pendingBanKicks } from '#src/community/protocol/guestbook/pending-ban-kicks.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { hasChannelPostSince } from '#src/community/sync/store/has-post-since.ts';
import { setPlaneMark } from './plane-marks.ts';
import { useGuestbook } from './use-guestbook.ts';
import { useGuestbookPublish } from './use-guestbook-publish.ts';
import { useGuestbookWalked } from './use-guestbook-walked.ts';

/** Kicks former members whose ban was lifted, as the owner: their old join must not make them members again. */
export function useOwnerBanKickSweep(
  community: Community | undefined,
  firstPostedMs: ReadonlyMap<Pubkey, number>,
): void {
  const me = useCurrentUser().user?.pubkey;
  const { coalesced } = useGuestbook(community);
  const { data: state } = useControlState(community);
  const { mutateAsync: publish } = useGuestbookPublish(community);
  const isDue =
    useGuestbookWalked(community) && me === community?.owner && coalesced !== undefined && state !== undefined;

  const sweep = useEffectEvent(async () => {
    if (!community || !coalesced || !state || !setPlaneMark(community, 'swept')) return;
    const hasPosted = (member: Pubkey, ms: number) => hasChannelPostSince(community.idHex, member, ms);
    const kicks = await pendingBanKicks(state, coalesced, firstPostedMs, hasPosted, nowMs());
    // Sequential, because a signer may prompt for each.
    for (const { ms, pk } of kicks) await publish({ type: 'kick', target: pk, ms }).catch(() => {});
  });
  useEffect(() => {
    if (isDue) void sweep();
  }, [isDue]);
}
