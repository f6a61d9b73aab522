// Relays may serve a stream only to clients that authenticate with its key (NIP-42). The pool authenticates with every
// key that is registered; these hooks register them.
import { useEffect } from 'react';
import { every } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { subscribeFolded } from '#src/core/store/fold-cache.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { Community, CommunityChannel, StreamKey } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { livingStreams } from '#src/community/sync/channels/living-streams.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { useCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { derivableStreamKeys } from './derivable-stream-keys.ts';

const loadDeriving = lazyModule('following', () => import('#src/community/sync/keys/derive-stream-keys.ts'));

const PASS_MS = 20_000;
const FOLD_DELAY_MS = 250;

/** Keeps the streams of all joined communities readable. Mounted once, while an account is signed in. */
export function useStreamAuth(): void {
  const communities = useCommunityEntries().flatMap((entry) => communityFromEntry(entry) ?? []);
  useEffect(() => (communities.length > 0 ? watchStreamKeys(communities) : undefined), [communities]);
}

/**
 * Code that reads a stream registers its key itself. This is for streams that may be read next, so it waits until the
 * page has started: with fifty communities it causes a thousand authentications.
 */
function watchStreamKeys(communities: readonly Community[]): Release {
  let isCancelled = false;
  const register = (community: Community) => void registerAll(community, () => !isCancelled);
  const timers = new Map<Community, ReturnType<typeof setTimeout>>();
  const unsubscribe = subscribeFolded((key) => {
    const changed = communities.find(({ idHex }) => foldStateKey(idHex) === key);
    if (!changed) return;
    clearTimeout(timers.get(changed));
    timers.set(
      changed,
      setTimeout(() => register(changed), FOLD_DELAY_MS),
    );
  });
  const stop = every(PASS_MS, () => communities.forEach(register));
  return () => {
    isCancelled = true;
    for (const timer of timers.values()) clearTimeout(timer);
    unsubscribe();
    stop();
  };
}

async function registerAll(community: Community, isWanted: () => boolean): Promise<void> {
  const { idHex, relays } = community;
  const ofChannels = await channelStreamKeys(community);
  const derivable = derivableStreamKeys(community);
  const keys = [...derivable, ...ofChannels];
  if (!isWanted()) return;
  const { length: count } = registerStreamAuthKeys(keys, relays);
  if (count === 0) return;
  const known = `${derivable.length} derivable, ${relays.length} relay(s)`;
  syncLog('auth', `registered ${count} new stream key(s) for ${idHex.slice(0, 8)} (${known})`);
}

/** Uses the last stored state of the community. The next write of that state triggers another pass. */
async function channelStreamKeys(community: Community): Promise<StreamKey[]> {
  try {
    const state = await loadFoldedControlState(community.idHex);
    if (!state) return [];
    const channels = buildCommunityChannelList(community, state);
    await (await loadDeriving()).prepareStreamKeys(channels);
    return streamKeysOf(channels);
  } catch {
    return [];
  }
}

const streamKeysOf = (channels: readonly CommunityChannel[]): StreamKey[] =>
  channels.flatMap((channel) => livingStreams(channel).map(({ group }) => group));
