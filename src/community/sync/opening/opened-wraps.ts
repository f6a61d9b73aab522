// What is known of wraps that were opened before: the message inside, or that there is none. It costs two decryptions
// and a signature to find out, and channels are read again all the time.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import type { ChannelStream, OpenedRumorRow } from '#src/community/protocol/types.ts';

/** Why a wrap gives no message. Two of the reasons can go away. */
export type Refusal =
  | { readonly reason: 'refused' }
  /** The channel had no stream with the address of the wrap. */
  | { readonly reason: 'unmatched' }
  /** Written after the epoch had ended at this time, in unix seconds. */
  | { readonly reason: 'retired'; readonly retiredAt: number; readonly row?: OpenedRumorRow };

export type Verdict = OpenedRumorRow | Refusal;

/** A message weighs as much as many refusals, and once it is stored nobody opens its wrap again. */
const messages = new BoundedMap<string, OpenedRumorRow>(500);
const refusals = new BoundedMap<string, Refusal>(5_000);
/** Of the last page that was read. */
const lateRows = new BoundedMap<string, OpenedRumorRow>(1_000);

export const isRefusal = (verdict: Verdict): verdict is Refusal => 'reason' in verdict;

const keyOf = (wrapId: string, channelId: ChannelId): string => `${wrapId}|${channelId}`;

/** Nothing for a wrap that has to be opened. `streams` are those of the channel that have its address. */
export function recallOpenedWrap(
  wrapId: string,
  channelId: ChannelId,
  streams: readonly Pick<ChannelStream, 'retiredAt'>[],
): Verdict | undefined {
  const key = keyOf(wrapId, channelId);
  const refusal = refusals.get(key);
  if (refusal?.reason !== 'retired') return refusal ?? messages.get(key);
  const isLonger = streams.some(({ retiredAt }) => retiredAt === undefined || retiredAt > refusal.retiredAt);
  return isLonger ? undefined : refusal;
}

export function rememberOpenedWrap(wrapId: string, channelId: ChannelId, verdict: Verdict): void {
  registerExitReset('opened chat wraps', clearOpenedChatMemo);
  const key = keyOf(wrapId, channelId);
  refusals.delete(key);
  messages.delete(key);
  if (!isRefusal(verdict)) messages.set(key, verdict);
  else if (verdict.reason !== 'retired') refusals.set(key, verdict);
  else {
    const { reason, retiredAt, row } = verdict;
    refusals.set(key, { reason, retiredAt });
    if (row) lateRows.set(key, row);
  }
}

/** What was refused for its date alone. */
export const recallLateRow = (wrapId: string, channelId: ChannelId): OpenedRumorRow | undefined =>
  lateRows.get(keyOf(wrapId, channelId));

/** For a message that was deleted or removed from this device: its wraps don't bring it back. */
export function forgetOpenedChatRumor(rumorId: EventId): void {
  for (const [key, row] of messages) {
    if (row.rumorId !== rumorId) continue;
    messages.delete(key);
    refusals.set(key, { reason: 'refused' });
  }
}

/** For a channel that has got new streams: wraps of addresses unknown before are opened again. */
export function forgetUnmatchedChatWraps(): void {
  for (const [key, { reason }] of refusals) if (reason === 'unmatched') refusals.delete(key);
}

export function clearOpenedChatMemo(): void {
  for (const memory of [messages, refusals, lateRows]) memory.clear();
}
