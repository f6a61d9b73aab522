import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { translate } from '#src/i18n/translate.ts';
import { normalizeNicknameInput } from '#src/community/protocol/guestbook/fold-nicknames.ts';
import { isTimeoutActive, MAX_TIMEOUT_SECONDS } from '#src/community/protocol/guestbook/fold-timeouts.ts';
import { guestbookRights } from '#src/community/sync/control/guestbook-context.ts';
import { nextGuestbookMs } from '#src/community/protocol/guestbook/next-guestbook-ms.ts';
import { GUESTBOOK_NICKNAME_KIND, GUESTBOOK_TIMEOUT_KIND } from '#src/community/protocol/kinds.ts';
import { canActOnMember, canSetNickname } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { authorityCitationFor } from '#src/community/sync/control/authority-citation.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { GUESTBOOK_TEXTS } from './publish-guestbook-entry.ts';
import { useGuestbook } from './use-guestbook.ts';
import { useGuestbookPublish } from './use-guestbook-publish.ts';

/** Time-outs and nicknames of members, and what the signed-in account may change about them. */
export function useGuestbookModeration(community: Community | undefined) {
  const { user } = useCurrentUser();
  const { data: rumors = [], nicknames, timeouts } = useGuestbook(community);
  const { data: state } = useControlState(community);
  const { mutateAsync: publish } = useGuestbookPublish(community);
  const me = user?.pubkey;

  const mayTimeout = (member: Pubkey): boolean =>
    me !== undefined &&
    state !== undefined &&
    member !== me &&
    canActOnMember(state.roster, me, state.ownerHex, member, PERMISSIONS.MODERATE_MEMBERS);

  const mayNickname = (member: Pubkey): boolean => {
    if (!me || !state || !canSetNickname(state.roster, me, state.ownerHex, member)) return false;
    const own = member === me ? timeouts?.get(me) : undefined;
    return !own || !isTimeoutActive(own, nowMs());
  };

  const requireState = () => {
    if (!me || !state || !community) throw new Error(translate(GUESTBOOK_TEXTS.notReady));
    return {
      me,
      state,
      authority: authorityCitationFor(community, state, me),
      rights: guestbookRights(state, community.id),
    };
  };

  /** 0 seconds ends a time-out. */
  const timeout = async (member: Pubkey, seconds: number): Promise<void> => {
    const { authority, rights } = requireState();
    const until = seconds <= 0 ? 0 : Math.floor(nowMs() / 1000) + Math.min(seconds, MAX_TIMEOUT_SECONDS);
    const isAccepted: Parameters<typeof nextGuestbookMs>[3] = (author, cited) =>
      rights.mayTimeout(author, member, cited);
    const ms = nextGuestbookMs(rumors, GUESTBOOK_TIMEOUT_KIND, member, isAccepted, nowMs());
    await publish({ type: 'timeout', target: member, until, ms, authority });
  };

  /** An empty text clears the nickname. */
  const setNickname = async (member: Pubkey, text: string): Promise<void> => {
    const { authority, me: self, rights } = requireState();
    const nick = normalizeNicknameInput(text);
    if (nick === undefined) throw new Error(translate(GUESTBOOK_TEXTS.nicknameInvalid));
    const isAccepted: Parameters<typeof nextGuestbookMs>[3] = (author, cited) => rights.mayName(author, member, cited);
    const ms = nextGuestbookMs(rumors, GUESTBOOK_NICKNAME_KIND, member, isAccepted, nowMs());
    await publish({ type: 'nickname', target: member, nick, ms, ...(member !== self && { authority }) });
  };

  return { timeouts, nicknames, mayTimeout, mayNickname, timeout, setNickname };
}
