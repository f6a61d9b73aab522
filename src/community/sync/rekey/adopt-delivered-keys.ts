// Receives keys of private channels that other members have sent to this account.
import { bytesToHex } from '@noble/hashes/utils.js';
import { base64ToBytes } from '#src/core/base64.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { channelRekeyScope } from '#src/core/names/kv-prefixes.ts';
import { recipientLocator, unwrapEpochKey } from '#src/community/protocol/blobs/key-blobs.ts';
import {
  groupRekeyChunks,
  type RekeyRotation,
  rotationPublishedMs,
} from '#src/community/protocol/blobs/rekey-rotation.ts';
import type { RekeyChunk } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { trustedChannelRotations } from '#src/community/protocol/blobs/trusted-rotations.ts';
import { openPrivateChannelSeal } from '#src/community/protocol/editions/private-channel-seal.ts';
import { epochKeyCommitment } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import { memberHasPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { hasChannelPermission } from '#src/community/protocol/roster/may-send-in-channel.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { AccessDelivery, ChannelKey, Community, ControlState, Epoch } from '#src/community/protocol/types.ts';
import { ingestHistoryDeliveries, parseHistoryDelivery } from '../keys/history-delivery.ts';
import { isSuppressed, suppressRetry } from '../keys/retry-suppression.ts';
import { encodePrivateChannelEntries } from '../list/join-material.ts';
import { epochsFrom, openChannelKey } from './adopt-channel-keys.ts';
import { hasNewRoot } from './follow-root.ts';
import { type KeyReader, keyReaderOf } from './key-reader.ts';
import { accessDeliveriesOf, readChannelAccessDeliveries } from './read-access-deliveries.ts';
import { readRekeyScopes, storedRekeyChunks, type WantedRotation } from './read-rekey-scopes.ts';
import { refreshState } from './refresh-state.ts';
import type { KeyAccess } from './types.ts';

/** The account's list can't store larger ones and would lose the channel. */
const LAST_EPOCH = BigInt(Number.MAX_SAFE_INTEGER);

/** Maximum number of keys to look for from the time when a member was away. */
const EPOCHS_BACK = 32;

/** Private channels that the member may see but can't decrypt. */
export function channelsWithoutKey(state: ControlState, { privateChannels }: Community, me: Pubkey): ChannelId[] {
  if (!state.rankedRoster) return [];
  const held = new Set(privateChannels.map(({ id }) => bytesToHex(id)));
  return [...state.channels.values()]
    .filter(({ channelIdHex, deleted, isPrivate }) => isPrivate && !deleted && !held.has(channelIdHex))
    .map(({ channelIdHex }) => channelIdHex)
    .filter((channelId) => hasChannelPermission(state, channelId, me, PERMISSIONS.VIEW_CHANNEL))
    .toSorted();
}

/**
 * Channels whose key is newer than the account's. If that key can't be found by following rotations, because its author
 * has lost the right to rotate, another member has to send it.
 */
export const channelsWithOldKey = (state: ControlState, { privateChannels }: Community, me: Pubkey): ChannelId[] =>
  privateChannels.flatMap(({ epoch, id }) => {
    const channelId = bytesToHex(id) as ChannelId;
    const { epoch: present = 0n } = state.channels.get(channelId)?.sealed ?? {};
    const isOld = present > epoch && present < LAST_EPOCH;
    return isOld && hasChannelPermission(state, channelId, me, PERMISSIONS.VIEW_CHANNEL) ? channelId : [];
  });

/** The newest key for each of these channels. Wrong ones aren't decrypted again for a while. */
async function findDeliveredKeys(
  deliveries: readonly AccessDelivery[],
  state: ControlState,
  channelIds: readonly ChannelId[],
  reader: KeyReader,
): Promise<ChannelKey[]> {
  const keys = new Map<ChannelId, ChannelKey>();
  for (const delivery of deliveries) {
    const channelId = channelIds.find((wanted) => wanted === delivery.scopeIdHex);
    if (!channelId || delivery.form !== 'access' || !mayGrant(state, channelId, delivery)) continue;
    const known = keys.get(channelId);
    if (known && known.epoch >= delivery.newEpoch) continue;
    const key = await openDeliveredKey(delivery, state, channelId, reader);
    if (key) keys.set(channelId, key);
  }
  return [...keys.values()];
}

/**
 * Members who can see a channel may pass on the key that decrypts its metadata. Other keys can't be verified, so only
 * the channel's managers may send them.
 */
function mayGrant(state: ControlState, channelId: ChannelId, { deliverer, newEpoch }: AccessDelivery): boolean {
  const { banned, ownerHex, roster } = state;
  const sealed = state.channels.get(channelId)?.sealed;
  const sealedEpoch = sealed?.epoch ?? 0n;
  if (newEpoch !== sealedEpoch && newEpoch !== sealedEpoch + 1n) return false;
  if (deliverer === ownerHex) return true;
  if (banned.has(deliverer)) return false;
  if (memberHasPermission(roster, deliverer, PERMISSIONS.MANAGE_CHANNELS)) return true;
  return sealed?.epoch === newEpoch && hasChannelPermission(state, channelId, deliverer, PERMISSIONS.VIEW_CHANNEL);
}

async function openDeliveredKey(
  { blobs, deliverer, newEpoch, scopeIdHex }: AccessDelivery,
  state: ControlState,
  channelId: ChannelId,
  { decrypt, pubkey }: KeyReader,
): Promise<ChannelKey | undefined> {
  const locator = recipientLocator(deliverer, pubkey, scopeIdHex, newEpoch);
  const wrapped = blobs.find((blob) => blob.locator.toLowerCase() === locator)?.wrapped;
  const label = `access:${channelId}:${newEpoch}`;
  if (wrapped === undefined || isSuppressed(label, deliverer, wrapped)) return undefined;
  const id = parseHex32(channelId);
  try {
    const key = unwrapEpochKey(base64ToBytes(await decrypt(deliverer, wrapped)), id, newEpoch);
    const channel = { id, key, epoch: newEpoch, name: '', priors: [] };
    if (fitsSeal(state, channelId, channel)) return channel;
  } catch {
    // Damaged, or refused by the signer. Others may deliver the same key.
  }
  suppressRetry(label, deliverer, wrapped);
  return undefined;
}

/** Keys from other epochs than the metadata's can't be checked. */
function fitsSeal({ channels }: ControlState, channelId: ChannelId, channel: ChannelKey): boolean {
  const sealed = channels.get(channelId)?.sealed;
  return sealed?.epoch !== channel.epoch || openPrivateChannelSeal(sealed, channel) !== undefined;
}

/**
 * The first key of a channel that becomes private is announced like all later ones, and isn't delivered again to
 * members with a copy there. So this reads the announcements of the key that encrypts the channel's metadata, and of
 * the next one. If the account's key is much older, also reads those in between, for access to the messages from that
 * time.
 */
async function readAnnouncements(
  pool: KeyAccess['pool'],
  community: Community,
  { channels }: ControlState,
  wanted: readonly ChannelId[],
  signal?: AbortSignal,
): Promise<RekeyChunk[]> {
  const rotations = wanted.flatMap((scopeIdHex) => {
    const sealedEpoch = channels.get(scopeIdHex)?.sealed?.epoch ?? 0n;
    const held = community.privateChannels.find(({ id }) => bytesToHex(id) === scopeIdHex);
    // Announcements closer to the current key have already been read by the code that follows it.
    const unread = held ? Number(sealedEpoch - epochsFrom(held).at(-1)!) - 1 : 0;
    const back = Math.min(EPOCHS_BACK, Math.max(0, unread));
    return Array.from({ length: back + 2 }, (_, step) => ({ scopeIdHex, newEpoch: sealedEpoch + BigInt(step - back) }));
  });
  const keys = community.heldRoots.flatMap((root) =>
    rotations.map(({ newEpoch, scopeIdHex }) => deriveRekeyPseudonymKey(root.key, parseHex32(scopeIdHex), newEpoch)),
  );
  const names = rotations.map(({ newEpoch, scopeIdHex }) => `${scopeIdHex}:${newEpoch}`);
  const signature = `first ${names.join()}@${community.rootEpoch}`;
  const cursorAt = (relay: string) => channelRekeyScope(community.idHex, signature, relay);
  const { rows } = await readRekeyScopes(pool, community, [{ cursorAt, keys }], signal);
  return storedRekeyChunks(community, [...rotations, ...rotationsSince(community, wanted)], rows);
}

/** The stored rotations that follow the current keys. */
const rotationsSince = ({ privateChannels }: Community, wanted: readonly ChannelId[]): WantedRotation[] =>
  privateChannels
    .filter(({ id }) => wanted.includes(bytesToHex(id) as ChannelId))
    .flatMap((channel) => epochsFrom(channel).map((newEpoch) => ({ scopeIdHex: bytesToHex(channel.id), newEpoch })));

async function findAnnouncedKeys(
  chunks: readonly RekeyChunk[],
  community: Community,
  state: ControlState,
  reader: KeyReader,
): Promise<ChannelKey[]> {
  const keys: ChannelKey[] = [];
  for (const rotation of trustedChannelRotations(chunks, state, community.id)) {
    const channelId = rotation.scopeHex as ChannelId;
    const isOld = rotation.newEpoch < (state.channels.get(channelId)?.sealed?.epoch ?? 0n);
    const key = rotation.complete && !isOld && (await openChannelKey(rotation, reader));
    if (!key) continue;
    const channel = { id: parseHex32(channelId), key, epoch: rotation.newEpoch, name: '', priors: [] };
    if (!fitsSeal(state, channelId, channel)) continue;
    const held = community.privateChannels.find(({ id }) => bytesToHex(id) === channelId);
    keys.push({ ...channel, priors: await findKeysBefore(rotation, groupRekeyChunks(chunks), held, reader) });
  }
  return keys;
}

/**
 * The keys that the channel had before this one. Each announcement vouches for the key that it replaces, no matter who
 * created that one. Anyone who has had a key can announce it again, even banned members. So the longest history counts,
 * and then the one in which keys were retired latest; otherwise members could lose access to messages.
 */
async function findKeysBefore(
  rotation: RekeyRotation,
  known: readonly RekeyRotation[],
  held: ChannelKey | undefined,
  reader: KeyReader,
): Promise<ChannelKey['priors']> {
  /** For each replaced key, the sequence of keys back to the first. */
  const ways = new Map<string, KeysBefore>();
  const keysBefore = (next: RekeyRotation): KeysBefore => {
    const retiredAt = Math.floor(rotationPublishedMs(next) / 1000);
    const way = ways.get(`${next.prevEpoch}:${next.prevCommit}`) ?? [];
    return way.map((key) => ({ ...key, retiredAt: Math.min(key.retiredAt, retiredAt) }));
  };
  const note = (epoch: Epoch, key: Uint8Array, older: KeysBefore) => {
    const name = `${epoch}:${bytesToHex(epochKeyCommitment(epoch, key))}`;
    const way = [{ epoch, key, retiredAt: Infinity }, ...older];
    const other = ways.get(name);
    if (!other || way.length > other.length || (way.length === other.length && endsLater(way, other))) {
      ways.set(name, way);
    }
  };
  if (held) note(held.epoch, held.key, []);
  const before = known.filter(
    ({ newEpoch, scopeHex }) =>
      scopeHex === rotation.scopeHex && newEpoch < rotation.newEpoch && newEpoch >= (held?.epoch ?? 0n),
  );
  for (const step of before.toSorted((a, b) => Number(a.newEpoch - b.newEpoch))) {
    const key = await openChannelKey(step, reader);
    if (key) note(step.newEpoch, key, keysBefore(step));
  }
  return keysBefore(rotation);
}

type KeysBefore = readonly (ChannelKey['priors'][number] & { readonly retiredAt: number })[];

const endsLater = ([, a]: KeysBefore, [, b]: KeysBefore): boolean => (a?.retiredAt ?? 0) > (b?.retiredAt ?? 0);

/** Adds keys that others have sent for these channels to the account's list. Resolves to their number. */
export async function adoptDeliveredKeys(
  access: KeyAccess,
  community: Community,
  state: ControlState,
  wanted: readonly ChannelId[],
  signal?: AbortSignal,
): Promise<number> {
  const { changeList, pool, user } = access;
  const reader = keyReaderOf(user);
  if (!reader) return 0;
  const deliveries = accessDeliveriesOf(await readChannelAccessDeliveries(pool, community, wanted, signal));
  const announcements = await readAnnouncements(pool, community, state, wanted, signal);
  const findKeys = async (rights: ControlState) => [
    ...(await findDeliveredKeys(deliveries, rights, wanted, reader)),
    ...(await findAnnouncedKeys(announcements, community, rights, reader)),
  ];
  if ((await findKeys(state)).length === 0) return 0;
  const keys = await findKeys(await refreshState(pool, community, state));
  signal?.throwIfAborted();
  if (keys.length === 0 || (await hasNewRoot(access, community, state, signal))) return 0;
  const channels = encodePrivateChannelEntries(keys);
  await changeList({ type: 'refresh-channels', communityId: community.idHex, channels, upsert: true });
  return keys.length;
}

/** Private channels whose history the member may read. */
export function channelsWithHistory(state: ControlState, { privateChannels }: Community, me: Pubkey): ChannelId[] {
  if (!state.rankedRoster) return [];
  return privateChannels
    .map(({ id }) => bytesToHex(id) as ChannelId)
    .filter((channelId) => state.channels.get(channelId)?.isPrivate)
    .filter((channelId) => hasChannelPermission(state, channelId, me, PERMISSIONS.READ_MESSAGE_HISTORY))
    .toSorted();
}

/** Receives read access to earlier epochs of these channels. Resolves to the number of channels. */
export async function adoptHistory(
  { pool, secrets, user }: KeyAccess,
  community: Community,
  state: ControlState,
  wanted: readonly ChannelId[],
  signal?: AbortSignal,
): Promise<number> {
  const reader = keyReaderOf(user);
  if (!reader) return 0;
  const deliveries = await readChannelAccessDeliveries(pool, community, wanted, signal);
  let count = 0;
  for (const { epoch, id, priors } of community.privateChannels) {
    const channelIdHex = bytesToHex(id) as ChannelId;
    const own = deliveries.flatMap(({ opened }) => parseHistoryDelivery(opened, channelIdHex) ?? []);
    count += await ingestHistoryDeliveries(own, {
      store: secrets,
      communityIdHex: community.idHex,
      channelIdHex,
      me: reader.pubkey,
      currentEpoch: epoch,
      heldEpochs: priors.map((prior) => prior.epoch),
      trusted: (deliverer) =>
        deliverer === state.ownerHex ||
        (!state.banned.has(deliverer) &&
          hasChannelPermission(state, channelIdHex, deliverer, PERMISSIONS.VIEW_CHANNEL)),
      decrypt: reader.decrypt,
    });
  }
  return count;
}
