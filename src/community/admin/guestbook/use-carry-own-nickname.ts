import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { findNicknameToCarry } from './own-nickname.ts';
import { clearPlaneMark, setPlaneMark } from './plane-marks.ts';
import { useGuestbook } from './use-guestbook.ts';
import { useGuestbookPublish } from './use-guestbook-publish.ts';
import { useGuestbookWalked } from './use-guestbook-walked.ts';

/** The last guestbook lists all members, so a new device only reads it when the first screens are complete. */
const CALM_MS = 30_000;

/** When a community gets a new root, copies the account's nickname to its guestbook. */
export function useCarryOwnNickname(community: Community | undefined): void {
  const me = useCurrentUser().user?.pubkey;
  const { nostr } = useNostr();
  const { data: rumors, timeouts } = useGuestbook(community);
  const { data: state } = useControlState(community);
  const { mutateAsync: publish } = useGuestbookPublish(community);
  const isWalked = useGuestbookWalked(community);
  const isCalm = useDelayedFlag(isWalked, CALM_MS);

  const carry = useEffectEvent(async () => {
    if (!me || !community || !rumors || !timeouts || !state || !setPlaneMark(community, 'carried')) return;
    try {
      const nickname = await findNicknameToCarry(nostr, community, me, state, timeouts, isCalm);
      if (nickname) await publish({ type: 'nickname', target: me, ...nickname });
    } catch {
      clearPlaneMark(community, 'carried'); // Tries again after the next change of the guestbook.
    }
  });
  useEffect(() => {
    if (isWalked) void carry();
  }, [isWalked, isCalm, rumors, timeouts, state]);
}
