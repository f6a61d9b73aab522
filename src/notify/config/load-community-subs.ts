import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { currentPause } from '#src/community/protocol/fold/pause-signal.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import { storedGuestbookExtras } from '#src/community/sync/control/stored-guestbook-extras.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { joinedMsOf } from '#src/community/sync/list/live-entries.ts';
import type { CommunityListEntry } from '#src/community/sync/list/types.ts';
import { buildCommunityNotificationSubs, prepareSubKeys } from './community-subs.ts';
import type { CommunityNotificationSub } from './types.ts';

export interface LoadedSubs {
  readonly subs: readonly CommunityNotificationSub[];
  /** Whether the rules of every community are known, so that a missing channel is really gone. */
  readonly foldsReady: boolean;
}

/** Based on what is stored on this device. */
export async function loadCommunitySubs(
  entries: readonly CommunityListEntry[],
  viewer: Pubkey | undefined,
): Promise<LoadedSubs> {
  const loaded = await Promise.all(entries.map((entry) => loadSubsOf(entry, viewer)));
  return { subs: loaded.flatMap(({ subs }) => subs), foldsReady: loaded.every(({ foldsReady }) => foldsReady) };
}

async function loadSubsOf(entry: CommunityListEntry, viewer: Pubkey | undefined): Promise<LoadedSubs> {
  const community = communityFromEntry(entry);
  if (!community) return { subs: [], foldsReady: false };
  const state = await loadFoldedControlState(community.idHex);
  const foldsReady = state !== undefined;
  if (state && currentPause(state, nowSeconds())) return { subs: [], foldsReady };
  const extras = state && (await storedGuestbookExtras(community, state));
  await prepareSubKeys(community, state, viewer);
  const { streamKeys, subs } = buildCommunityNotificationSubs(community, state, {
    joinedAtMs: joinedMsOf(entry),
    viewer,
    ...extras,
  });
  registerStreamAuthKeys(streamKeys, community.relays);
  return { subs, foldsReady };
}
