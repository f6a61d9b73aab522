// Parses stored lists. Errors name the first invalid value but never quote it, because it could be a key.
import { isRecord } from '#src/core/shapes.ts';
import { expandHex32 } from './compact-hex.ts';
import type { ChannelKeyEntry, CommunityList, CommunityListEntry, CommunityTombstone, JoinMaterial } from './types.ts';

/** Parses a stored list. Skips invalid entries, so that the others remain usable. */
export function parseCommunityList(value: unknown): CommunityList | undefined {
  if (!isRecord(value)) return undefined;
  const { entries, tombstones, ...extra } = value;
  const readable = <Item>(items: unknown, parse: (item: unknown) => Item): Item[] =>
    (Array.isArray(items) ? items : []).flatMap((item) => {
      try {
        return [parse(item)];
      } catch {
        return [];
      }
    });
  return { ...extra, entries: readable(entries, parseEntry), tombstones: readable(tombstones, parseTombstone) };
}

export function parseEntry(value: unknown): CommunityListEntry {
  const { added_at, community_id, current, seed, ...extra } = objectAt(value, 'entry');
  const id = expandHex32(textAt(community_id, 'entry.community_id'));
  const material = parseMaterial(current, 'entry.current', id);
  return {
    ...extra,
    community_id: id,
    seed: isAbsent(seed) ? material : parseMaterial(seed, 'entry.seed', id),
    current: material,
    added_at: countAt(added_at, 'entry.added_at'),
  };
}

function parseMaterial(value: unknown, path: string, communityId: string): JoinMaterial {
  const { channels, control_pk, control_root, name, relays, rev, ...rest } = objectAt(value, path);
  const { community_root, owner, owner_salt, root_epoch, ...extra } = rest;
  const revision = isAbsent(rev) ? 0 : revisionAt(rev, `${path}.rev`);
  const controlPk = optionalTextAt(control_pk, `${path}.control_pk`);
  const controlRoot = optionalTextAt(control_root, `${path}.control_root`);
  return {
    ...extra,
    community_id: communityId,
    owner: expandHex32(textAt(owner, `${path}.owner`)),
    owner_salt: expandHex32(textAt(owner_salt, `${path}.owner_salt`)),
    community_root: expandHex32(textAt(community_root, `${path}.community_root`)),
    root_epoch: countAt(root_epoch, `${path}.root_epoch`),
    channels: optionalListAt(channels, `${path}.channels`).map(parseChannel),
    relays: optionalListAt(relays, `${path}.relays`).map((relay) => textAt(relay, `${path}.relays[]`)),
    name: textAt(name, `${path}.name`),
    ...(controlPk !== undefined && { control_pk: expandHex32(controlPk) }),
    ...(controlRoot !== undefined && { control_root: expandHex32(controlRoot) }),
    ...(revision > 0 && { rev: revision }),
  };
}

function parseChannel(value: unknown): ChannelKeyEntry {
  const { epoch, id, key, name, ...extra } = objectAt(value, 'channel');
  const keyText = optionalTextAt(key, 'channel.key');
  return {
    ...extra,
    id: expandHex32(textAt(id, 'channel.id')),
    epoch: countAt(epoch, 'channel.epoch'),
    name: textAt(name, 'channel.name'),
    ...(keyText !== undefined && { key: expandHex32(keyText) }),
  };
}

export function parseTombstone(value: unknown): CommunityTombstone {
  const { community_id, removed_at, ...extra } = objectAt(value, 'tombstone');
  return {
    ...extra,
    community_id: expandHex32(textAt(community_id, 'tombstone.community_id')),
    removed_at: countAt(removed_at, 'tombstone.removed_at'),
  };
}

const isAbsent = (value: unknown): value is null | undefined => value === undefined || value === null;

export function objectAt(value: unknown, path: string): Record<string, unknown> {
  if (!isRecord(value)) throw new Error(`${path} is not an object`);
  return value;
}

function textAt(value: unknown, path: string): string {
  if (typeof value !== 'string') throw new Error(`${path} is not a string`);
  return value;
}

const optionalTextAt = (value: unknown, path: string): string | undefined =>
  isAbsent(value) ? undefined : textAt(value, path);

export function optionalListAt(value: unknown, path: string): unknown[] {
  if (value === undefined) return [];
  if (!Array.isArray(value)) throw new Error(`${path} is not an array`);
  return value;
}

export function countAt(value: unknown, path: string): number {
  if (!Number.isSafeInteger(value) || Object.is(value, -0) || (value as number) < 0) {
    throw new Error(`${path} is not an unsigned integer`);
  }
  return value as number;
}

/** Numbers that are too large to be exact are ignored. */
const revisionAt = (value: unknown, path: string): number =>
  Number.isInteger(value) && (value as number) > Number.MAX_SAFE_INTEGER ? 0 : countAt(value, path);
