import type { QueryClient } from '@tanstack/react-query';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { loadWriterKeys } from '#src/community/protocol/writers/writer-keys.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { loadFoldedControlState } from '../control/fold-control.ts';
import { readDeviceCopy } from '../list/device-copy.ts';
import { communityFromEntry } from '../list/join-material.ts';
import { loadPendingJoins, pendingJoinsOf } from '../list/pending-joins.ts';
import type { CommunityListQueryData } from '../list/types.ts';
import type { ChannelOutboxEntry } from '../outbox/types.ts';
import { signingGroupOf } from './signing-group.ts';
import { wrapOwnSecretKey } from './wrap-owner-keys.ts';

/**
 * Puts a signed message that is still on its way into a new wrap, dated now. Nothing when this device has left the
 * community or lacks the key.
 */
export async function renewWrap(
  queryClient: QueryClient,
  localSecret: Uint8Array | undefined,
  entry: ChannelOutboxEntry,
): Promise<NostrEvent | undefined> {
  const { channelIdHex, communityIdHex, rumorId, tags, viewer, wrap } = entry;
  const community = await findCommunity(queryClient, viewer, communityIdHex);
  if (!community || !wrap) return undefined;
  await loadWriterKeys(secretKv(getLocalDb().kv));
  const state = await loadFoldedControlState(communityIdHex);
  const channel = buildCommunityChannelList(community, state).find(({ idHex }) => idHex === channelIdHex);
  const group = channel && signingGroupOf(communityIdHex, channel, state, entry);
  if (!group) return undefined;
  const { seal } = openStreamWrap(wrap, group);
  const ephemeralSk = await wrapOwnSecretKey(localSecret, group.pk, rumorId);
  return wrapStreamSeal(seal, group, { ephemeralSk, expiration: expirationOf(tags) });
}

/** Also before any screen has read the list. */
async function findCommunity(
  queryClient: QueryClient,
  viewer: Pubkey,
  communityIdHex: CommunityId,
): Promise<Community | undefined> {
  const shown = queryClient.getQueryData<CommunityListQueryData>(communityListKey(viewer));
  const { list } = shown ?? (await readDeviceCopy(viewer).catch(() => undefined)) ?? {};
  await loadPendingJoins(viewer);
  const entries = [...(list?.entries ?? []), ...pendingJoinsOf(viewer)];
  const entry = entries.find(({ community_id }) => community_id === communityIdHex);
  return entry && communityFromEntry(entry);
}
