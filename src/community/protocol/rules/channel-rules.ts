// Determines which messages of a channel are collapsed or hidden. Based on the community's control state and its
// guestbook, so every member's device decides alike.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { isWithinActiveTimeout } from '../guestbook/fold-timeouts.ts';
import type { GuestbookHistory, MemberTimeout } from '../guestbook/types.ts';
import { everyoneCanSend } from '../roster/channel-permissions.ts';
import { holdsSendInChannel } from '../roster/may-send-in-channel.ts';
import type { ControlState, PlainRumor } from '../types.ts';
import { channelWriterRule } from './channel-writer-rule.ts';
import type { OldKeyRule } from './old-key-rule.ts';

export interface JudgedMessage extends Pick<PlainRumor, 'author' | 'kind' | 'ms' | 'tags'> {
  /** Time of the last edit. */
  readonly editedMs?: number;
}

/** A missing rule lets every message pass. */
export interface ChannelRules {
  /** Collapsed for everyone but the author: written during a time-out or without permission to send. */
  readonly collapse?: (message: JudgedMessage) => boolean;
  /** Ignored by everyone but the author: written during a time-out that is still running. */
  readonly isSilenced?: (message: JudgedMessage) => boolean;
  /** Hidden: the channel's writer log doesn't allow it. */
  readonly hold?: (message: JudgedMessage) => boolean;
  /** Judges messages written under keys that have been replaced. */
  readonly standing?: OldKeyRule;
}

export type Timeouts = ReadonlyMap<Pubkey, Pick<MemberTimeout, 'fromSecs' | 'until'>>;

/** `sinceMs`: until then, everyone could send here, so older messages aren't affected. */
export function channelRulesFor(
  state: ControlState | undefined,
  channelId: ChannelId,
  communityId: Uint8Array | undefined,
  timeouts: Timeouts,
  history: GuestbookHistory | undefined,
  nowMs: number,
  sinceMs?: number,
): ChannelRules {
  const collapse = channelCollapseRule(state, channelId, timeouts, nowMs, sinceMs);
  const writerRule = channelWriterRule(state, channelId, communityId, history);
  return {
    ...(collapse && { collapse }),
    ...(state && timeouts.size > 0 && { isSilenced: silencedBy(timeouts, nowMs) }),
    ...(writerRule && { hold: (message: JudgedMessage) => !writerRule.stands(message) }),
  };
}

export const silencedBy =
  (timeouts: Timeouts, nowMs: number): NonNullable<ChannelRules['isSilenced']> =>
  ({ author, ms }) =>
    isWithinActiveTimeout(timeouts.get(author), ms, nowMs);

export const isMessageSuppressed = (rules: ChannelRules, message: JudgedMessage, viewer?: Pubkey): boolean =>
  rules.hold?.(message) === true || (message.author !== viewer && rules.collapse?.(message) === true);

function channelCollapseRule(
  state: ControlState | undefined,
  channelId: ChannelId | undefined,
  timeouts: Timeouts,
  nowMs: number,
  sinceMs = 0,
): ChannelRules['collapse'] {
  if (!state || !channelId) return undefined;
  const isRanked = state.roster.everyone !== undefined;
  if (!isRanked && timeouts.size === 0) return undefined;
  const isGated = isRanked && everyoneCanSend(state.roster, channelId);
  // Cached, because thousands of messages come from a few dozen authors.
  const senders = new Map<Pubkey, boolean>();
  const maySend = (author: Pubkey): boolean => {
    const known = senders.get(author);
    const may = known ?? holdsSendInChannel(state, channelId, author);
    if (known === undefined) senders.set(author, may);
    return may;
  };
  return ({ author, editedMs, ms }) => {
    const timeout = timeouts.get(author);
    const times = editedMs === undefined ? [ms] : [ms, editedMs];
    if (times.some((time) => isWithinActiveTimeout(timeout, time, nowMs))) return true;
    return isGated && ms >= sinceMs && !maySend(author);
  };
}
