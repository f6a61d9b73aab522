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
  | { readonly reason: 'retired'; readonly retiredAt: number };

type Verdict = OpenedRumorRow | Refusal;

const verdicts = new BoundedMap<string, Verdict>(5_000);

export const isRefusal = (verdict: Verdict): verdict is Refusal => 'reason' in verdict;

const keyOf = (wrapId: string, channelId: ChannelId): string => `${wrapId}|${channelId}`;

/** Nothing for a wrap that has to be opened. `streams` are those of the channel that have its address. */
export function recallOpenedWrap(
  wrapId: string,
  channelId: ChannelId,
  streams: readonly Pick<ChannelStream, 'retiredAt'>[],
): Verdict | undefined {
  const verdict = verdicts.get(keyOf(wrapId, channelId));
  if (!verdict || !isRefusal(verdict) || verdict.reason !== 'retired') return verdict;
  const isLonger = streams.some(({ retiredAt }) => retiredAt === undefined || retiredAt > verdict.retiredAt);
  return isLonger ? undefined : verdict;
}

export function rememberOpenedWrap(wrapId: string, channelId: ChannelId, verdict: Verdict): void {
  if (verdicts.size === 0) registerExitReset('opened chat wraps', clearOpenedChatMemo);
  verdicts.set(keyOf(wrapId, channelId), verdict);
}

/** For a message that was deleted or removed from this device: its wraps don't bring it back. */
export function forgetOpenedChatRumor(rumorId: EventId): void {
  for (const [key, verdict] of verdicts) {
    if (!isRefusal(verdict) && verdict.rumorId === rumorId) verdicts.set(key, { reason: 'refused' });
  }
}

/** For a channel that has got new streams: wraps of addresses unknown before are opened again. */
export function forgetUnmatchedChatWraps(): void {
  for (const [key, verdict] of verdicts) {
    if (isRefusal(verdict) && verdict.reason === 'unmatched') verdicts.delete(key);
  }
}

export const clearOpenedChatMemo = (): void => verdicts.clear();
