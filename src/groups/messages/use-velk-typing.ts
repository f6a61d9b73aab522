import { useEffect, useRef, useState } from 'react';
import { nowMs, nowSeconds, steadyMs } from '#src/core/clock.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { VELK_TYPING_KIND } from '#src/core/nostr/velk-kinds.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { TypingLog } from '#src/chat/typing/typing-log.ts';
import type { TypingSignal } from '#src/chat/typing/typing-rules.ts';
import { useStillTyping } from '#src/chat/typing/use-still-typing.ts';
import { isWithinClockWindow } from '#src/community/sync/wire/watch-group-wraps.ts';
import { listenToRelay } from './listen-to-relay.ts';
import { velkMessagesKey } from './message-keys.ts';
import { velkRoom } from './room-kinds.ts';
import { sendSignal } from './send-signal.ts';
import { useRoomEvents } from './use-room-events.ts';

interface VelkTyping {
  readonly typers: readonly string[];
  /** Call it while the user types; it limits how often a signal is sent. */
  readonly publishTyping: () => void;
}

const NOBODY: readonly TypingSignal[] = [];
/** How long a signal lasts, and the minimal interval between two signals. */
const WINDOW_MS = 8_000;
const PAUSE_MS = 4_000;
const LOOK_BACK_SECS = 300;
const MESSAGE_KINDS: readonly number[] = [...velkRoom({}).messages, ...velkRoom({ forum: true }).messages];

/** Who is typing in a channel of a workspace. */
export function useVelkTyping(relayUrl: RelayUrl, channelId: string): VelkTyping {
  const { nostr } = useNostr();
  const { user } = useCurrentUser();
  const isOn = useSetting('dmTypingIndicators');
  const self = user?.pubkey;
  const place = `${relayUrl} ${channelId}`;
  const [heard, setHeard] = useState<{ readonly in: string; readonly signals: readonly TypingSignal[] }>();
  useEffect(() => {
    if (!isOn) return undefined;
    const release = watchTypers(nostr, { relayUrl, channelId, self }, (signals) => setHeard({ in: place, signals }));
    return () => {
      release();
      setHeard(undefined);
    };
  }, [nostr, relayUrl, channelId, place, self, isOn]);
  const messages = useRoomEvents(velkMessagesKey(relayUrl, channelId)).filter(({ kind }) =>
    MESSAGE_KINDS.includes(kind),
  );
  const typers = useStillTyping(heard?.in === place ? heard.signals : NOBODY, messages);

  const last = useRef<{ readonly place: string; readonly sentMs: number }>(undefined);
  return {
    typers,
    publishTyping() {
      const isRecent = last.current?.place === place && steadyMs() - last.current.sentMs < PAUSE_MS;
      if (!isOn || !user || isRecent) return;
      last.current = { place, sentMs: steadyMs() };
      const template = { kind: VELK_TYPING_KIND, content: '', tags: [['h', channelId]], created_at: nowSeconds() };
      void sendSignal(nostr, relayUrl, user, template);
    },
  };
}

function watchTypers(
  nostr: Pick<RelayPool, 'relay'>,
  place: { readonly relayUrl: RelayUrl; readonly channelId: string; readonly self: Pubkey | undefined },
  onChange: (signals: readonly TypingSignal[]) => void,
): Release {
  const log = new TypingLog(onChange, WINDOW_MS);
  const stopListening = listenToRelay(nostr, place.relayUrl, {
    filters: () => [{ kinds: [VELK_TYPING_KIND], '#h': [place.channelId], since: nowSeconds() - LOOK_BACK_SECS }],
    onMessage([type, , event]) {
      if (type !== 'EVENT' || event.pubkey === place.self) return;
      const date = event.created_at * 1000;
      if (isWithinClockWindow(date, nowMs())) log.add({ pubkey: event.pubkey, date });
    },
  });
  return () => {
    stopListening();
    log.close();
  };
}
