// Who is in the calls of a relay's groups, as the relay reports it. One subscription covers all groups of a relay.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { parsePubkey, type Pubkey, type RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { listenToRelay } from '#src/groups/messages/listen-to-relay.ts';

const PARTICIPANTS_KIND = 39_004;
const MAX_GROUPS = 500;
/** A component that mounts again releases the watch for a moment. */
const LINGER_MS = 1_000;
const NOBODY: readonly Pubkey[] = [];

interface GroupCall {
  readonly dateSecs: number;
  readonly people: readonly Pubkey[];
}

interface RelayWatch {
  readonly calls: Map<string, GroupCall>;
  readonly listeners: Listeners;
  readonly release: Release;
}

const watches = new Map<string, RelayWatch>();
const watchKey = (relay: RelayUrl, relayKey: Pubkey) => `${relay} ${relayKey}`;

/** Returns the same array until somebody joins or leaves. */
export const peopleInRelayCall = (relay: RelayUrl, relayKey: Pubkey, groupId: string): readonly Pubkey[] =>
  watches.get(watchKey(relay, relayKey))?.calls.get(groupId)?.people ?? NOBODY;

/** Events that aren't signed with `relayKey` are ignored. */
export function watchRelayCalls(
  nostr: Pick<RelayPool, 'relay'>,
  relay: RelayUrl,
  relayKey: Pubkey,
  onChange: () => void,
): Release {
  const key = watchKey(relay, relayKey);
  const watch = watches.get(key) ?? startWatch(nostr, relay, relayKey);
  watches.set(key, watch);
  const unsubscribe = watch.listeners.subscribe(onChange);
  return () => {
    unsubscribe();
    setTimeout(() => {
      if (watch.listeners.size > 0 || watches.get(key) !== watch) return;
      watch.release();
      watches.delete(key);
    }, LINGER_MS);
  };
}

function startWatch(nostr: Pick<RelayPool, 'relay'>, relay: RelayUrl, relayKey: Pubkey): RelayWatch {
  const calls = new Map<string, GroupCall>();
  const listeners = new Listeners();
  const take = (event: NostrEvent) => {
    const groupId = tagValue(event.tags, 'd');
    const known = groupId === undefined ? undefined : calls.get(groupId);
    if (groupId === undefined || event.pubkey !== relayKey || event.created_at < (known?.dateSecs ?? 0)) return;
    const people = event.tags.flatMap(([name, value = '']) =>
      name === 'participant' ? (parsePubkey(value) ?? []) : [],
    );
    const isSame = people.join() === (known?.people ?? NOBODY).join();
    calls.set(groupId, { dateSecs: event.created_at, people: isSame ? (known?.people ?? NOBODY) : people });
    if (!isSame) listeners.notify();
  };
  const release = listenToRelay(nostr, relay, {
    filters: () => [{ kinds: [PARTICIPANTS_KIND], authors: [relayKey], limit: MAX_GROUPS }],
    onMessage: ([type, , event]) => {
      if (type === 'EVENT') take(event);
    },
  });
  return { calls, listeners, release };
}
