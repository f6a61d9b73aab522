// Converts between the stored keys of a community and the protocol's `Community`.
import { bytesToHex } from '@noble/hashes/utils.js';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { type ChannelId, parseCommunityId, parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import { verifyCommunityId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveControlSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { ChannelKey, Community, Epoch, HeldRoot } from '#src/community/protocol/types.ts';
import type { ChannelKeyEntry, CommunityListEntry, HeldRootEntry, JoinMaterial, RetiredKey } from './types.ts';
import { retiredKeysOf } from './retired-keys.ts';

const MAX_RELAYS = 5;
/** Marks a key that lost against a competing one of the same epoch. Everything written under it is ignored. */
export const LOST_ROOT_SECS = 1;

export const communityRelays = (relays: readonly string[]) => normalizeRelayList(relays).slice(0, MAX_RELAYS);

/** Entries are immutable, so everybody shares one object per entry, and what is derived from that. */
const communities = new WeakMap<CommunityListEntry, Community | undefined>();

/** `undefined` if the keys don't belong to the community. Damaged older keys are skipped. */
export function communityFromEntry(entry: CommunityListEntry): Community | undefined {
  if (!communities.has(entry)) communities.set(entry, parseEntry(entry));
  return communities.get(entry);
}

function parseEntry({ current, seed }: CommunityListEntry): Community | undefined {
  const idHex = parseCommunityId(current.community_id.toLowerCase());
  const owner = parseKey(current.owner);
  const root = parseBytes(current.community_root);
  const rootEpoch = parseEpochNumber(current.root_epoch);
  const ownerSalt = parseBytes(current.owner_salt);
  if (!idHex || !owner || !root || rootEpoch === undefined || !ownerSalt) return undefined;
  if (!verifyCommunityId(idHex, owner, current.owner_salt)) return undefined;

  const id = parseHex32(idHex);
  const controlPk = parseKey(current.control_pk);
  const refounder = parseKey(current.refounder);
  const controlRoot = parseBytes(current.control_root);
  // Includes those of losing roots, because some members had only that one.
  const formerControlRoots = retiredKeysOf(current.held_roots).flatMap(({ control_root: key = '', epoch }) =>
    parseRetiredKey({ epoch, key }),
  );
  const isControlRoot = controlPk && controlRoot && deriveControlSignerKey(controlRoot, id, rootEpoch).pk === controlPk;
  return {
    id,
    idHex,
    owner,
    ownerSalt,
    root,
    rootEpoch,
    ...(controlPk && { controlPk }),
    ...(isControlRoot && { controlRoot }),
    ...(formerControlRoots.length > 0 && { formerControlRoots }),
    heldRoots: [
      { epoch: rootEpoch, key: root, ...(refounder && { refounder }), ...(controlPk && { controlPk }) },
      ...olderRoots(current, seed),
    ].toSorted((a, b) => (a.epoch < b.epoch ? 1 : a.epoch > b.epoch ? -1 : 0)),
    privateChannels: current.channels.flatMap((entry) => parseChannelKey(entry) ?? []),
    relays: communityRelays(current.relays),
    name: current.name,
    ...(refounder && { refounder }),
  };
}

/** The root that this account had for the current epoch before it lost against the one in force. */
export function lostRootOf({ current }: CommunityListEntry): Uint8Array | undefined {
  const lost = retiredKeysOf(current.held_roots).find(
    ({ epoch, retired_at }) => epoch === current.root_epoch && retired_at === LOST_ROOT_SECS,
  );
  return lost && parseBytes(lost.key);
}

/** Updates the material `prior` with the community's current keys. */
export function joinMaterialFromCommunity(
  community: Community,
  { prior, relays = prior?.relays ?? [] }: { readonly prior?: JoinMaterial; readonly relays?: readonly string[] } = {},
): JoinMaterial {
  const { control_pk: _, control_root: __, ...rest } = prior ?? {};
  const { controlPk, controlRoot, refounder, rootEpoch } = community;
  const heldRoots = community.heldRoots.filter(({ epoch }) => epoch !== rootEpoch).map(encodeHeldRoot);
  return {
    ...rest,
    community_id: community.idHex,
    owner: community.owner,
    owner_salt: bytesToHex(community.ownerSalt),
    community_root: bytesToHex(community.root),
    root_epoch: Number(rootEpoch),
    channels: encodePrivateChannelEntries(community.privateChannels),
    relays,
    name: community.name,
    ...(heldRoots.length > 0 && { held_roots: heldRoots }),
    ...(refounder && { refounder }),
    ...(controlPk && { control_pk: controlPk }),
    ...(controlPk && controlRoot && { control_root: bytesToHex(controlRoot) }),
  };
}

export const encodePrivateChannelEntries = (privateChannels: readonly ChannelKey[]): ChannelKeyEntry[] =>
  privateChannels.map(({ epoch, id, key, name, priors }) => ({
    id: bytesToHex(id),
    key: bytesToHex(key),
    epoch: Number(epoch),
    name,
    ...(priors.length > 0 && { priors: priors.map(encodeRetiredKey) }),
  }));

/** The epoch for a channel's next key, higher than any that this account has seen. */
export function nextChannelEpoch(privateChannels: readonly ChannelKey[], channelIdHex: ChannelId, floor = 0n): Epoch {
  const keys = privateChannels
    .filter(({ id }) => bytesToHex(id) === channelIdHex)
    .flatMap((channel) => [channel, ...channel.priors]);
  return keys.reduce((highest, { epoch }) => (epoch > highest ? epoch : highest), floor) + 1n;
}

interface KeyOfEpoch {
  readonly epoch: Epoch;
  readonly key: Uint8Array;
  readonly retiredAt?: number;
}

const encodeRetiredKey = ({ epoch, key, retiredAt }: KeyOfEpoch): RetiredKey => ({
  epoch: Number(epoch),
  key: bytesToHex(key),
  ...(retiredAt !== undefined && { retired_at: retiredAt }),
});

const encodeHeldRoot = (root: HeldRoot): HeldRootEntry => ({
  ...encodeRetiredKey(root),
  ...(root.refounder && { refounder: root.refounder }),
  ...(root.controlPk && { control_pk: root.controlPk }),
});

function olderRoots(current: JoinMaterial, seed: JoinMaterial | undefined): HeldRoot[] {
  const held = retiredKeysOf(current.held_roots).flatMap(parseHeldRoot);
  const [first] = seed ? parseHeldRoot({ epoch: seed.root_epoch, key: seed.community_root }) : [];
  if (first && !held.some(({ epoch }) => epoch === first.epoch)) held.push(first);
  return held.filter(({ epoch, retiredAt }) => epoch !== BigInt(current.root_epoch) && retiredAt !== LOST_ROOT_SECS);
}

function parseHeldRoot(entry: HeldRootEntry): HeldRoot[] {
  const refounder = parseKey(entry.refounder);
  const controlPk = parseKey(entry.control_pk);
  return parseRetiredKey(entry).map((root) => ({
    ...root,
    ...(refounder && { refounder }),
    ...(controlPk && { controlPk }),
  }));
}

function parseRetiredKey({ epoch: number, key: hex, retired_at: retiredAt }: RetiredKey): KeyOfEpoch[] {
  const epoch = parseEpochNumber(number);
  const key = parseBytes(hex);
  if (epoch === undefined || !key) return [];
  const isRetired = Number.isFinite(retiredAt) && retiredAt !== undefined && retiredAt > 0;
  return [{ epoch, key, ...(isRetired && { retiredAt: Math.floor(retiredAt) }) }];
}

function parseChannelKey(entry: ChannelKeyEntry): ChannelKey | undefined {
  const id = parseBytes(entry.id);
  const key = parseBytes(entry.key);
  const epoch = parseEpochNumber(entry.epoch);
  if (!id || !key || epoch === undefined) return undefined;
  return { id, key, epoch, name: entry.name, priors: retiredKeysOf(entry.priors).flatMap(parseRetiredKey) };
}

const parseEpochNumber = (value: unknown): Epoch | undefined =>
  Number.isSafeInteger(value) && (value as number) >= 0 ? BigInt(value as number) : undefined;

const parseKey = (text: unknown): Pubkey | undefined =>
  typeof text === 'string' ? parsePubkey(text.toLowerCase()) : undefined;

function parseBytes(text: unknown): Uint8Array | undefined {
  const hex = parseKey(text);
  return hex && parseHex32(hex);
}
