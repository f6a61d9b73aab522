import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { checkChannelBinding } from '#src/community/protocol/codec/channel-binding.ts';
import { TYPING_KIND } from '#src/core/nostr/kinds.ts';
import type { Community, CommunityChannel, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { currentWriterStreams } from '#src/community/sync/channels/build-channel-list.ts';
import { isWithinClockWindow, watchGroupWraps } from '#src/community/sync/wire/watch-group-wraps.ts';
import { TypingLog } from '#src/chat/typing/typing-log.ts';
import { isFreshSignal, type TypingSignal } from '#src/chat/typing/typing-rules.ts';

interface TypersView {
  readonly self: Pubkey | undefined;
  /** Anybody with the channel's key can send signals under any number of invented names. */
  readonly isMember: (pubkey: Pubkey) => boolean;
}

/** Watches which other members are typing in the channel and calls `onChange` on every change. */
export function watchChannelTypers(
  pool: Pick<RelayPool, 'relay'>,
  { relays }: Pick<Community, 'relays'>,
  channel: CommunityChannel,
  { isMember, self }: TypersView,
  onChange: (signals: readonly TypingSignal[]) => void,
): Release {
  const { epoch, group } = channel.current;
  const groups = new Map(
    [group, ...currentWriterStreams(channel).map((stream) => stream.group)].map((key) => [key.pk, key]),
  );
  const log = new TypingLog(onChange);
  const onSignal = (signal: OpenedRumorRow, isStored: boolean) => {
    const { author: pubkey, kind, ms: date } = signal;
    if (kind !== TYPING_KIND || pubkey === self || !isWithinClockWindow(date, nowMs()) || !isMember(pubkey)) return;
    if (isStored && !isFreshSignal(date, nowMs())) return;
    try {
      checkChannelBinding(signal, channel.idHex, epoch);
      log.add({ pubkey, date });
    } catch {
      // A signal of another channel.
    }
  };
  const releases = relays.flatMap((url) =>
    Array.from(groups.values(), (stream) => watchGroupWraps(pool, url, stream, onSignal)),
  );
  return () => {
    for (const release of releases) release();
    log.close();
  };
}
