// What a member sees of a channel: its messages under the rules of the community, without what the member is deleting.
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import { FUTURE_SKEW_MS } from '#src/community/sync/rows/scheduled-ahead.ts';
import type { ChatRow, ChatRowSet } from '#src/community/sync/rows/types.ts';
import type { SpamPolicy } from '#src/community/sync/rows/spam/spam-policy.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import type { CommunityMessageRules } from './community-message-rules.ts';
import { shareParts } from './share-parts.ts';
import { type GuestbookRules, rulesOfChannel } from './use-channel-rules.ts';

export type ChannelFoldInput = Readonly<{
  rows: readonly ChatRow[];
  community: Community | undefined;
  state: ControlState | undefined;
  channelIdHex: ChannelId;
  publicUntil: number | undefined;
  rules: CommunityMessageRules;
  guestbook: GuestbookRules;
  viewer: Pubkey | undefined;
  firstSeen: ReadonlyMap<Pubkey, number> | undefined;
  pauseSince: number | undefined;
  policy: SpamPolicy;
  /** Messages that were taken for spam before. */
  quarantine: ReadonlySet<string>;
  /** Messages that the viewer is deleting. */
  hidden: readonly string[];
  /** When this is folded. Messages come and go by themselves. */
  foldedMs: number;
}>;

export interface FoldedChannel extends ChatRowSet {
  /** Spam among these messages, for the next time. */
  readonly spam: readonly ChatRow[];
  /** When this looks different without anything having arrived. */
  readonly nextChangeMs?: number;
}

export const EMPTY_FOLD: FoldedChannel = { ...assembleChatRows([], 0), spam: [] };

/** `last` is what was made of the channel before. */
export function foldChannel(input: ChannelFoldInput, last?: FoldedChannel): FoldedChannel {
  const { channelIdHex, community, foldedMs, guestbook, hidden, publicUntil, rows, rules, state, viewer } = input;
  if (!rules.ready) return EMPTY_FOLD;
  const { firstSeen, pauseSince, policy } = input;
  const folded = assembleChatRows(rows, nowSeconds(), rules, {
    self: viewer,
    firstSeen,
    establishedSinceMs: establishedSinceMs(community, firstSeen),
    pauseSince,
    policy,
    ...rulesOfChannel(community, state, channelIdHex, guestbook, publicUntil),
  });
  const isExempt = ({ author }: ChatRow) => author === viewer || rules.isStaff(author);
  const suspects = folded.messages.filter(
    (row) => (folded.quarantined.has(row.rumorId) || input.quarantine.has(row.rumorId)) && !isExempt(row),
  );
  const quarantined = new Set<string>(suspects.map(({ rumorId }) => rumorId));
  const suspectsIn = (ids: ReadonlySet<string>) => new Set([...ids].filter((id) => quarantined.has(id)));
  const hiddenIds = new Set(hidden);
  return shareParts(last, {
    ...folded,
    messages: hidden.length > 0 ? folded.messages.filter(({ rumorId }) => !hiddenIds.has(rumorId)) : folded.messages,
    quarantined,
    paused: suspectsIn(folded.paused),
    ruled: suspectsIn(folded.ruled),
    // Remembered for a month, so not before it is known who is new.
    spam: firstSeen
      ? suspects.filter(({ rumorId }) => !folded.paused.has(rumorId) && !folded.ruled.has(rumorId))
      : EMPTY_FOLD.spam,
    nextChangeMs: nextChangeMs(folded, foldedMs),
  });
}

/** Whoever is older than the community's present root, or was here before all others, is no newcomer. */
function establishedSinceMs(
  community: Community | undefined,
  firstSeen: ReadonlyMap<Pubkey, number> = new Map(),
): number | undefined {
  const endsMs = (community?.heldRoots ?? []).flatMap(({ retiredAt }) => (retiredAt ? retiredAt * 1000 : []));
  const times = [...endsMs, ...firstSeen.values()];
  return times.length > 0 ? times.reduce((first, ms) => Math.min(first, ms)) : undefined;
}

const expiryMsOf = rememberPerRow(({ tags }: ChatRow) => (expirationOf(tags) ?? Infinity) * 1000);

function nextChangeMs({ messages, nextRevealMs = Infinity }: ChatRowSet, foldedMs: number): number | undefined {
  const expiriesMs = messages.map(expiryMsOf).filter((ms) => ms > foldedMs);
  const nextMs = expiriesMs.reduce((first, ms) => Math.min(first, ms), nextRevealMs - FUTURE_SKEW_MS);
  return nextMs < Infinity ? nextMs : undefined;
}
