import { useEffect, useState } from 'react';
import { every, nowSeconds } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { VELK_PRESENCE_KIND } from '#src/core/nostr/velk-kinds.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { listenToRelay } from './listen-to-relay.ts';
import { PresenceLog, type VelkPresences } from './presence-log.ts';
import { sendSignal } from './send-signal.ts';

const NOBODY: VelkPresences = {};
const HEARTBEAT_MS = 30_000;
const LOOK_BACK_SECS = 90;

/** Reports to a workspace server that the user is online, whether or not the presence of others is shown. */
export function useVelkHeartbeat(relayUrl: RelayUrl): void {
  const { nostr } = useNostr();
  const { user } = useCurrentUser();
  useEffect(() => (user ? beat(nostr, relayUrl, user) : undefined), [nostr, relayUrl, user]);
}

/** Who is online on a workspace server. Without an address, nothing is requested. */
export function useVelkPresence(relayUrl?: RelayUrl): VelkPresences {
  const { nostr } = useNostr();
  const [heard, setHeard] = useState<{ readonly on: RelayUrl; readonly presences: VelkPresences }>();
  useEffect(
    () => (relayUrl ? watchPresence(nostr, relayUrl, (presences) => setHeard({ on: relayUrl, presences })) : undefined),
    [nostr, relayUrl],
  );
  return heard && heard.on === relayUrl ? heard.presences : NOBODY;
}

function watchPresence(
  nostr: Pick<RelayPool, 'relay'>,
  relayUrl: RelayUrl,
  onChange: (presences: VelkPresences) => void,
): Release {
  const log = new PresenceLog(onChange);
  const stopListening = listenToRelay(nostr, relayUrl, {
    filters: () => [{ kinds: [VELK_PRESENCE_KIND], since: nowSeconds() - LOOK_BACK_SECS }],
    onMessage([type, , event]) {
      if (type === 'EVENT') log.add(event.pubkey, event.content);
    },
  });
  return () => {
    stopListening();
    log.close();
  };
}

/** Sends presence signals regularly while the page is visible. */
function beat(nostr: Pick<RelayPool, 'relay'>, relayUrl: RelayUrl, user: SignedInUser): Release {
  const end = new AbortController();
  const send = () => {
    if (document.visibilityState === 'hidden') return;
    const template = {
      kind: VELK_PRESENCE_KIND,
      content: 'online',
      tags: [['status', 'online']],
      created_at: nowSeconds(),
    };
    void sendSignal(nostr, relayUrl, user, template, end.signal);
  };
  send();
  const stopBeating = every(HEARTBEAT_MS, send);
  document.addEventListener('visibilitychange', send, { signal: end.signal });
  return () => {
    stopBeating();
    end.abort();
  };
}
