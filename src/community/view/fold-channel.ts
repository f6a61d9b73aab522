// Computes what a member sees of a channel: its messages with the community's rules applied, without those that the
// member is deleting.
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import { joinTimesOf } from '#src/community/sync/rows/spam/join-times.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import { FUTURE_SKEW_MS } from '#src/community/sync/rows/scheduled-ahead.ts';
import type { ChatRow, ChatRowSet } from '#src/community/sync/rows/types.ts';
import type { SpamPolicy } from '#src/community/sync/rows/spam/spam-policy.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import type { CommunityMessageRules } from './community-message-rules.ts';
import { shareParts } from './share-parts.ts';
import { type GuestbookRules, rulesOfChannel } from './rules-of-channel.ts';

export type ChannelFoldInput = Readonly<{
  rows: readonly ChatRow[];
  /** Calendar events and their responses, including older ones than these rows. */
  calendar?: readonly ChatRow[] | undefined;
  community: Community | undefined;
  state: ControlState | undefined;
  channelIdHex: ChannelId;
  publicUntil: number | undefined;
  rules: CommunityMessageRules;
  guestbook: GuestbookRules;
  viewer: Pubkey | undefined;
  pauseSince: number | undefined;
  policy: SpamPolicy;
  /** Messages from shortly before and after, which are needed to detect spam. `undefined` until loaded. */
  nearby: readonly ChatRow[] | undefined;
  /** Messages that the user is deleting. */
  hidden: readonly string[];
  /** The reference time, because messages expire or become due. */
  foldedMs: number;
}>;

export interface FoldedChannel extends ChatRowSet {
  /**
   * The spam among these messages, for lists that show few of them. `undefined` until everything needed to detect it is
   * loaded.
   */
  readonly spam?: ReadonlySet<string>;
  /** When the result will change without new messages. */
  readonly nextChangeMs?: number;
}

export const EMPTY_FOLD: FoldedChannel = assembleChatRows([], 0);

/** `last`: the previous result for the channel. */
export function foldChannel(input: ChannelFoldInput, last?: FoldedChannel): FoldedChannel {
  const { channelIdHex, community, foldedMs, guestbook, hidden, publicUntil, rows, rules, state, viewer } = input;
  if (!rules.ready) return EMPTY_FOLD;
  const { calendar = [], nearby = [], pauseSince, policy } = input;
  const joinTimes = guestbook.history && joinTimesOf(guestbook.history);
  const channelRules = rulesOfChannel(community, state, channelIdHex, guestbook, publicUntil);
  const judged = { self: viewer, ...channelRules };
  const folded = assembleChatRows([...rows, ...calendar], nowSeconds(), rules, {
    ...judged,
    joinTimes,
    nearby: assembleChatRows(nearby, nowSeconds(), rules, { ...judged, showsSpam: true }).messages,
    pauseSince,
    policy,
  });
  // Staff never count as spam, but time-outs and the permissions in a channel also apply to them.
  const isExempt = (row: ChatRow) =>
    row.author === viewer || (rules.isStaff(row.author) && !channelRules.collapse?.(row));
  const quarantined = new Set<string>(
    folded.messages
      .filter((row) => folded.quarantined.has(row.rumorId) && !isExempt(row))
      .map(({ rumorId }) => rumorId),
  );
  const suspectsIn = (ids: ReadonlySet<string>) => new Set([...ids].filter((id) => quarantined.has(id)));
  const [paused, ruled] = [suspectsIn(folded.paused), suspectsIn(folded.ruled)];
  const hiddenIds = new Set<string>(hidden);
  return shareParts(last, {
    ...folded,
    messages: hidden.length > 0 ? folded.messages.filter(({ rumorId }) => !hiddenIds.has(rumorId)) : folded.messages,
    quarantined,
    paused,
    ruled,
    doubtful: suspectsIn(folded.doubtful),
    spam: joinTimes && input.nearby && new Set([...quarantined].filter((id) => !paused.has(id) && !ruled.has(id))),
    nextChangeMs: nextChangeMs(folded, foldedMs),
  });
}

const expiryMsOf = rememberPerRow(({ tags }: ChatRow) => (expirationOf(tags) ?? Infinity) * 1000);

function nextChangeMs({ messages, nextRevealMs = Infinity }: ChatRowSet, foldedMs: number): number | undefined {
  const expiriesMs = messages.map(expiryMsOf).filter((ms) => ms > foldedMs);
  const nextMs = expiriesMs.reduce((first, ms) => Math.min(first, ms), nextRevealMs - FUTURE_SKEW_MS);
  return nextMs < Infinity ? nextMs : undefined;
}
