// Relays may serve a stream only to those who have logged in with its key (NIP-42). The pool logs in with every key that
// it knows; here it gets to know them.
import { useEffect } from 'react';
import { every } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { subscribeFolded } from '#src/core/store/fold-cache.ts';
import type { Community, CommunityChannel, StreamKey } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { useCommunity, useCommunityEntries } from '#src/community/sync/list/use-communities.ts';
import { derivableStreamKeys } from './derivable-stream-keys.ts';

const PASS_MS = 20_000;
const FOLD_DELAY_MS = 250;

/** Keeps the streams of all joined communities readable. Mounted once, while an account is signed in. */
export function useStreamAuth(): void {
  const communities = useCommunityEntries().flatMap((entry) => communityFromEntry(entry) ?? []);
  useEffect(() => (communities.length > 0 ? watchStreamKeys(communities) : undefined), [communities]);
}

/** The streams of the community on the screen, as soon as its channels are known. */
export function useStreamAuthFor(communityId: string | undefined): void {
  const community = useCommunity(communityId);
  const channels = useCommunityChannels(community);
  useEffect(() => {
    const keys = streamKeysOf(channels).filter(({ sk }) => sk !== undefined);
    if (community && keys.length > 0) registerStreamAuthKeys(keys, community.relays);
  }, [community, channels]);
}

function watchStreamKeys(communities: readonly Community[]): Release {
  let isOver = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const pass = () => {
    for (const community of communities) void registerAll(community, () => !isOver);
  };
  const stateKeys = new Set(communities.map(({ idHex }) => foldStateKey(idHex)));
  const unsubscribe = subscribeFolded((key) => {
    if (!stateKeys.has(key)) return;
    clearTimeout(timer);
    timer = setTimeout(pass, FOLD_DELAY_MS);
  });
  const stop = every(PASS_MS, pass);
  pass();
  return () => {
    isOver = true;
    clearTimeout(timer);
    unsubscribe();
    stop();
  };
}

async function registerAll(community: Community, isWanted: () => boolean): Promise<void> {
  const { idHex, relays } = community;
  const derivable = derivableStreamKeys(community);
  const keys = [...derivable, ...(await channelStreamKeys(community))];
  if (!isWanted()) return;
  const { length: count } = registerStreamAuthKeys(keys, relays);
  if (count === 0) return;
  const known = `${derivable.length} derivable, ${relays.length} relay(s)`;
  syncLog('auth', `registered ${count} new stream key(s) for ${idHex.slice(0, 8)} (${known})`);
}

/** As far as the community's last state is known; the next write of it brings another pass. */
async function channelStreamKeys(community: Community): Promise<StreamKey[]> {
  try {
    const state = await loadFoldedControlState(community.idHex);
    return state ? streamKeysOf(buildCommunityChannelList(community, state)) : [];
  } catch {
    return [];
  }
}

const streamKeysOf = (channels: readonly CommunityChannel[]): StreamKey[] =>
  channels.flatMap(({ streams }) => streams.map(({ group }) => group));
