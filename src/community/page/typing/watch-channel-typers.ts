import { nowMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { checkChannelBinding } from '#src/community/protocol/codec/channel-binding.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { TYPING_KIND } from '#src/core/nostr/kinds.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { currentWriterStreams } from '#src/community/sync/channels/build-channel-list.ts';
import { isWithinClockWindow, watchGroupWraps } from '#src/community/sync/wire/watch-group-wraps.ts';
import { TypingLog } from '#src/chat/typing/typing-log.ts';
import { isFreshSignal, type TypingSignal } from '#src/chat/typing/typing-rules.ts';

/** Watches who else is typing in the channel and calls `onChange` on every change. */
export function watchChannelTypers(
  pool: Pick<RelayPool, 'relay'>,
  { relays }: Pick<Community, 'relays'>,
  channel: CommunityChannel,
  self: Pubkey | undefined,
  onChange: (signals: readonly TypingSignal[]) => void,
): Release {
  const { epoch, group } = channel.current;
  const groups = new Map(
    [group, ...currentWriterStreams(channel).map((stream) => stream.group)].map((key) => [key.pk, key]),
  );
  const log = new TypingLog(onChange);
  const onWrap = (wrap: NostrEvent, isStored: boolean) => {
    const signal = openSignal(wrap);
    if (!signal || signal.pubkey === self) return;
    if (!isStored || isFreshSignal(signal.date, nowMs())) log.add(signal);
  };
  /** `undefined` unless it is a recent typing signal of this channel. */
  const openSignal = (wrap: NostrEvent): TypingSignal | undefined => {
    const key = groups.get(wrap.pubkey as Pubkey);
    if (!key) return undefined;
    try {
      const rumor = openStreamRumor(wrap, key);
      checkChannelBinding(rumor, channel.idHex, epoch);
      const isSignal = rumor.kind === TYPING_KIND && isWithinClockWindow(rumor.ms, nowMs());
      return isSignal ? { pubkey: rumor.author, date: rumor.ms } : undefined;
    } catch {
      return undefined; // Not a valid typing signal.
    }
  };
  const releases = relays.flatMap((url) =>
    Array.from(groups.keys(), (streamPk) => watchGroupWraps(pool, url, streamPk, onWrap)),
  );
  return () => {
    for (const release of releases) release();
    log.close();
  };
}
