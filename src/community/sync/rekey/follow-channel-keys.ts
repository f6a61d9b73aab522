// Checks for new keys of private channels and saves them.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds, steadyMs } from '#src/core/clock.ts';
import { channelRekeyScope } from '#src/core/names/kv-prefixes.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { groupRekeyChunks } from '#src/community/protocol/blobs/rekey-rotation.ts';
import { trustedChannelRotations } from '#src/community/protocol/blobs/trusted-rotations.ts';
import { deriveRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { ChannelKey, Community, ControlState, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { mergeScopeCursor } from '../history/merge-scope-cursors.ts';
import { loadScopeCursor, scopeCursors } from '../history/scope-cursor-store.ts';
import { encodePrivateChannelEntries } from '../list/join-material.ts';
import type { ChannelCut, CommunityListEntry } from '../list/types.ts';
import { epochsFrom, findChannelKeys } from './adopt-channel-keys.ts';
import { adoptDeliveredKeys, channelsWithOldKey } from './adopt-delivered-keys.ts';
import { channelKeyPlaces, type KeyPlace } from './channel-key-places.ts';
import { keyReaderOf } from './key-reader.ts';
import { readRekeyScopes, storedRekeyChunks } from './read-rekey-scopes.ts';
import { hasNewRoot } from './follow-root.ts';
import { refreshState } from './refresh-state.ts';
import type { KeyAccess } from './types.ts';

const OLDER_INTERVAL_SECS = 86_400;

/** Identifies the channels and epochs for which keys are looked up. Used to remember what has been read. */
export const channelKeysSignature = ({ privateChannels }: Pick<Community, 'privateChannels'>): string =>
  privateChannels
    .map(({ epoch, id }) => `${bytesToHex(id)}:${epoch + 1n}`)
    .toSorted()
    .join();

/** Checks once. Resolves to `true` if the keys in the account's list have changed. */
export async function followChannelKeys(
  access: KeyAccess,
  community: Community,
  state: ControlState,
  entry: CommunityListEntry,
  signal?: AbortSignal,
): Promise<boolean> {
  const { changeList, pool, user } = access;
  const { id: communityId, idHex, privateChannels } = community;
  const reader = keyReaderOf(user);
  if (!reader || privateChannels.length === 0) return false;
  const rows = await readAnnouncements(pool, community, signal);
  const wanted = privateChannels.flatMap((channel) =>
    epochsFrom(channel).map((newEpoch) => ({ scopeIdHex: bytesToHex(channel.id), newEpoch })),
  );
  const chunks = await storedRekeyChunks(community, wanted, rows);
  const announced = groupRekeyChunks(chunks);
  const findChanges = async (rights: ControlState) => {
    const rotations = trustedChannelRotations(chunks, rights, communityId);
    const renewed: ChannelKey[] = [];
    const cuts: ChannelCut[] = [];
    for (const channel of privateChannels) {
      const finding = await findChannelKeys(rotations, announced, channel, rights, reader, entry.added_at);
      if (finding.kind === 'found') renewed.push(finding.channel);
      if (finding.kind === 'cut') cuts.push({ id: bytesToHex(channel.id), epoch: Number(finding.epoch) });
    }
    return renewed.length + cuts.length > 0 ? { renewed, cuts } : undefined;
  };
  const isChanged = (await findChanges(state)) !== undefined;
  const changes = isChanged ? await findChanges(await refreshState(pool, community, state)) : undefined;
  signal?.throwIfAborted();
  if (!changes) {
    const left = channelsWithOldKey(state, community, reader.pubkey);
    return left.length > 0 && (await adoptDeliveredKeys(access, community, state, left, signal)) > 0;
  }
  if (await hasNewRoot(access, community, state, signal)) return false;
  const { cuts, renewed } = changes;
  const channels = encodePrivateChannelEntries(renewed);
  await changeList({
    type: 'refresh-channels',
    communityId: idHex,
    channels,
    upsert: true,
    ...(cuts.length > 0 && { cuts }),
  });
  return true;
}

/** Reads announcements since the last check. Earlier roots are only checked once a day. */
async function readAnnouncements(
  pool: KeyAccess['pool'],
  community: Community,
  signal: AbortSignal | undefined,
): Promise<OpenedRumorRow[]> {
  const { idHex, relays, rootEpoch } = community;
  const { older, recent } = channelKeyPlaces(community);
  // A new root has other addresses.
  const signature = `${channelKeysSignature(community)}@${rootEpoch}`;
  const rows: OpenedRumorRow[] = [];
  for (const [part, places] of recent.entries()) {
    const keys = await deriveKeys(places);
    const cursorAt = (relay: string) => channelRekeyScope(idHex, part > 0 ? `${signature}/${part}` : signature, relay);
    rows.push(...(await readRekeyScopes(pool, community, [{ cursorAt, keys }], signal)).rows);
  }
  const [startSecs, askedMs] = [nowSeconds(), steadyMs()];
  const olderScope = channelRekeyScope(idHex, signature, 'older roots');
  const { newest = 0 } = (await loadScopeCursor(olderScope)) ?? {};
  if (older.length === 0 || Math.abs(startSecs - newest) < OLDER_INTERVAL_SECS) return rows;
  let isWhole = true;
  for (const places of older) {
    const reading = await readRekeyScopes(pool, community, [{ keys: await deriveKeys(places) }], signal);
    rows.push(...reading.rows);
    isWhole &&= reading.wholeRelays.length === relays.length;
  }
  if (!isWhole) return rows;
  const answer = { relays, askedMs, isStored: true };
  await scopeCursors.advance(olderScope, answer, (stored) => mergeScopeCursor(stored, { newest: startSecs }));
  return rows;
}

/** In slices, because there can be thousands. */
const deriveKeys = (places: readonly KeyPlace[]) =>
  mapInSlices(places, ({ channelId, epoch, root }) => deriveRekeyPseudonymKey(root, channelId, epoch));
