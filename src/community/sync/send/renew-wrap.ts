import type { QueryClient } from '@tanstack/react-query';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import type { Community, StreamKey } from '#src/community/protocol/types.ts';
import { loadWriterKeys } from '../keys/writer-keys.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { rootStreams } from '../channels/derived-streams.ts';
import { loadFoldedControlState } from '../control/fold-control.ts';
import { readDeviceCopy } from '../list/device-copy.ts';
import { communityFromEntry } from '../list/join-material.ts';
import { loadPendingJoins, pendingJoinsOf } from '../list/pending-joins.ts';
import type { CommunityListQueryData } from '../list/types.ts';
import type { ChannelOutboxEntry } from '../outbox/types.ts';
import { signingGroupOf } from './signing-group.ts';
import { wrapOwnerOf } from './wrap-owner-keys.ts';

/**
 * Creates a new wrap with the current date for an unconfirmed message, and signs it if necessary. Resolves to
 * `undefined` if this device has left the community or lacks a key.
 */
export async function renewWrap(
  queryClient: QueryClient,
  localSecret: Uint8Array | undefined,
  signer: Pick<Signer, 'signEvent'> | undefined,
  entry: ChannelOutboxEntry,
): Promise<NostrEvent | undefined> {
  const { rumorId, tags, wrap } = entry;
  const group = await findStreamKey(queryClient, entry);
  if (!group) return undefined;
  const seal = wrap ? openStreamWrap(wrap, group).seal : signer && (await signAgain(entry, group, signer));
  if (!seal) return undefined;
  const owner = await wrapOwnerOf(localSecret, group.pk, rumorId);
  return wrapStreamSeal(seal, group, nowSeconds(), { owner, expiration: expirationOf(tags) });
}

/** The key of the stream to which a message is sent; `undefined` if this device doesn't have it any more. */
export async function findStreamKey(
  queryClient: QueryClient,
  entry: ChannelOutboxEntry,
): Promise<StreamKey | undefined> {
  const { channelIdHex, communityIdHex, viewer, wrap } = entry;
  const community = await findCommunity(queryClient, viewer, communityIdHex);
  if (!community) return undefined;
  await loadWriterKeys(secretKv(getLocalDb().kv));
  const state = await loadFoldedControlState(communityIdHex);
  const channel = buildCommunityChannelList(community, state).find(({ idHex }) => idHex === channelIdHex);
  const key = channel && signingGroupOf(communityIdHex, channel, state, entry);
  if (!wrap || wrap.pubkey === key?.pk) return key;
  // The channel may have become private after the message was written.
  const streams = rootStreams(community, parseHex32(channelIdHex), channelIdHex);
  const publicKey = signingGroupOf(communityIdHex, { idHex: channelIdHex, streams }, state, entry);
  return wrap.pubkey === publicKey?.pk ? publicKey : key;
}

function signAgain(
  { content, kind, ms, tags, viewer }: ChannelOutboxEntry,
  group: StreamKey,
  signer: Pick<Signer, 'signEvent'>,
): Promise<NostrEvent> {
  const rumor = buildStreamRumor({ kind, content, tags, pubkey: viewer, ms });
  return sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, group, signer);
}

/** Also works before any component has loaded the list. */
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
