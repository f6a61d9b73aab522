import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { GivenRoots } from '#src/community/protocol/guestbook/given-roots.ts';
import type { GuestbookHistory } from '#src/community/protocol/guestbook/types.ts';
import { type ChannelRules, channelRulesFor, type Timeouts } from '#src/community/protocol/rules/channel-rules.ts';
import { type OldKeyRule, oldKeyRule } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { foldOnce } from './fold-once.ts';

/** What the guestbook says about authors. */
export interface GuestbookRules {
  readonly timeouts: Timeouts;
  readonly history?: GuestbookHistory | undefined;
  readonly given?: GivenRoots | undefined;
  /** Replaces `given` in channels while the guestbook is being loaded from the device. */
  readonly expected?: GivenRoots | undefined;
  /** Whether it is settled who is known as a member, or the relays have no more of the guestbook. */
  readonly isSettled?: boolean;
  /** The time for which the rules were computed. */
  readonly nowMs: number;
}

export const rulesOfChannel = (
  community: Community | undefined,
  state: ControlState | undefined,
  channelIdHex: ChannelId,
  { expected, given, history, nowMs: judgedMs, timeouts }: GuestbookRules,
  publicUntil: number | undefined,
): ChannelRules => {
  const standing = community && oldKeyRule(community, channelIdHex, given ?? expected, state);
  return {
    ...channelRulesFor(state, channelIdHex, community?.id, timeouts, history, judgedMs, publicUntil),
    ...(standing && { standing }),
  };
};

export interface OldKeyRules {
  readonly standingOf: (channelIdHex: ChannelId) => OldKeyRule | undefined;
  /** For lists that can't collapse messages. */
  readonly counts: (row: PlainRumor) => boolean;
}

/** The same object for all screens, so that they share the queries that depend on it. */
export const oldKeyRulesOf = foldOnce(
  (community: Community, given: GivenRoots | undefined, state: ControlState | undefined): OldKeyRules => {
    const known = new Map<ChannelId, OldKeyRule | undefined>();
    const standingOf = (id: ChannelId) => {
      if (!known.has(id)) known.set(id, oldKeyRule(community, id, given, state));
      return known.get(id);
    };
    const counts = (row: PlainRumor) => {
      // Nobody sees what banned members write, but under old keys they could displace all others from limited lists.
      if (state?.banned.has(row.author)) return false;
      const standing = row.channelIdHex && standingOf(row.channelIdHex)?.(row);
      return !standing || standing === 'counts' || standing === 'overdue';
    };
    return { counts, standingOf };
  },
);
