// Caches the results for opened wraps: the message, or that there is none. Opening takes two decryptions and a
// signature check, and channels are read repeatedly.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import type { ChannelStream, OpenedRumorRow } from '#src/community/protocol/types.ts';

/** Why a wrap contains no valid message. The last two reasons can become obsolete. */
export type Refusal =
  | { readonly reason: 'refused' }
  /** The channel has no stream with the wrap's address. */
  | { readonly reason: 'unmatched' }
  /** Written after its epoch had ended at this time, in unix seconds. */
  | { readonly reason: 'retired'; readonly retiredAt: number; readonly row?: OpenedRumorRow };

export type Verdict = OpenedRumorRow | Refusal;

/** Messages need more memory than refusals, and once stored, their wraps aren't opened again. */
const messages = new BoundedMap<string, OpenedRumorRow>(500);
const refusals = new BoundedMap<string, Refusal>(5_000);
/** From the last page that was read. */
const lateRows = new BoundedMap<string, OpenedRumorRow>(1_000);

export const isRefusal = (verdict: Verdict): verdict is Refusal => 'reason' in verdict;

const keyOf = (wrapId: string, channelId: ChannelId): string => `${wrapId}|${channelId}`;

/** `undefined` if the wrap has to be opened. `streams`: the channel's streams with the wrap's address. */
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

/** A message that was only refused because of its date. */
export const recallLateRow = (wrapId: string, channelId: ChannelId): OpenedRumorRow | undefined =>
  lateRows.get(keyOf(wrapId, channelId));

/** Call this when a message was deleted or removed from the device, so that its wraps don't restore it. */
export function forgetOpenedChatRumor(rumorId: EventId): void {
  for (const [key, row] of messages) {
    if (row.rumorId !== rumorId) continue;
    messages.delete(key);
    refusals.set(key, { reason: 'refused' });
  }
}

/** Call this when a channel has new streams, so that wraps with previously unknown addresses are opened again. */
export function forgetUnmatchedChatWraps(): void {
  for (const [key, { reason }] of refusals) if (reason === 'unmatched') refusals.delete(key);
}

export function clearOpenedChatMemo(): void {
  for (const memory of [messages, refusals, lateRows]) memory.clear();
}
