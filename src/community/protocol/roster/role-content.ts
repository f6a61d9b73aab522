// Parsers for editions of roles and of @everyone. They return `undefined` if any part of the content is invalid.
import { isRecord, isTextList } from '#src/core/shapes.ts';
import { boundedBigInt, parseStrictObject } from '../json/strict-json.ts';
import type { Hex64, Role } from '../types.ts';
import { RANKED_INTEGER_KEYS, isAbsent, parseHexId, parsePermissionBits } from './content-values.ts';
import { LOWEST_POSITION } from './permissions.ts';
import { isValidRankKey } from './rank-key.ts';
import { MAX_ROLE_COLOR, clampRoleColor } from '#src/chat/timeline/fold/role-color.ts';
import { truncateName } from './truncate-name.ts';

const LEGACY_INTEGER_KEYS: ReadonlySet<string> = new Set(['position', 'permissions', 'color']);
const LEGACY_KEYS = ['role_id', 'name', 'position', 'permissions', 'scope', 'color', 'display'];
const RANKED_KEYS = ['role_id', 'name', 'rank', 'permissions', 'color', 'display', 'mentionable', 'deleted'];
const MAX_LEGACY_CHANNELS = 256;

/** A role of a community without ranked roles. It contains its position. */
export function parseRoleV1(text: string): Role | undefined {
  const content = parseStrictObject(text, LEGACY_INTEGER_KEYS);
  if (!content) return undefined;
  const roleId = parseHexId(content.role_id);
  const permissions = parsePermissionBits(content.permissions);
  const position = boundedBigInt(content.position, BigInt(LOWEST_POSITION));
  const color = parseColor(content.color);
  const scope = parseScope(content.scope);
  if (!roleId || typeof content.name !== 'string' || permissions === undefined || color === undefined) return undefined;
  if (!position || !scope) return undefined;
  return {
    roleId,
    name: truncateName(content.name),
    position: Number(position),
    permissions,
    scope,
    color,
    ...(content.display === true && { display: true }),
    ...extraOf(text, LEGACY_KEYS),
  };
}

export function serializeRoleV1(role: Role): string {
  const { scope } = role;
  return JSON.stringify({
    ...role.extra,
    role_id: role.roleId,
    name: role.name,
    position: role.position,
    permissions: role.permissions.toString(),
    scope: scope.kind === 'server' ? { kind: 'server' } : { kind: 'channel', channel_id: scope.channelId },
    color: clampRoleColor(role.color),
    ...(role.display && { display: true }),
  });
}

export type RoleV2 =
  | { readonly kind: 'live'; readonly role: Role }
  | { readonly kind: 'deleted'; readonly roleId: Hex64 };

/** A ranked role. Its position depends on the ranks of all others, so the roster's fold computes it. */
export function parseRoleV2(text: string): RoleV2 | undefined {
  const content = parseStrictObject(text, RANKED_INTEGER_KEYS);
  if (!content) return undefined;
  const roleId = parseHexId(content.role_id);
  const permissions = content.permissions === undefined ? 0n : parsePermissionBits(content.permissions);
  const color = parseColor(content.color ?? undefined);
  const { name, rank, deleted, display, mentionable } = content;
  if (!roleId || permissions === undefined || color === undefined) return undefined;
  if (![name, rank].every((value) => isAbsent(value) || typeof value === 'string')) return undefined;
  if (![deleted, display, mentionable].every((value) => isAbsent(value) || typeof value === 'boolean')) {
    return undefined;
  }
  if (deleted === true) return { kind: 'deleted', roleId };
  if (!isValidRankKey(rank)) return undefined;
  const role: Role = {
    roleId,
    name: truncateName(typeof name === 'string' ? name : ''),
    position: LOWEST_POSITION,
    permissions,
    scope: { kind: 'server' },
    color,
    rank,
    ...(display === true && { display }),
    ...(mentionable === true && { mentionable }),
    ...extraOf(text, RANKED_KEYS),
  };
  return { kind: 'live', role };
}

export function serializeRoleV2(role: Omit<Role, 'position' | 'scope'>): string {
  if (!isValidRankKey(role.rank)) throw new Error('a Role needs a rank key');
  return JSON.stringify({
    ...role.extra,
    role_id: role.roleId,
    name: role.name,
    rank: role.rank,
    permissions: role.permissions.toString(),
    color: role.color,
    display: role.display === true,
    mentionable: role.mentionable === true,
  });
}

export const serializeRoleDeletion = (roleId: Hex64): string => JSON.stringify({ role_id: roleId, deleted: true });

export interface EveryonePermissions {
  readonly permissions: bigint;
  /** Channels from before the community had ranked roles. They keep the old rules. */
  readonly legacy?: readonly Hex64[];
}

export function parseEveryone(text: string): EveryonePermissions | undefined {
  const content = parseStrictObject(text, RANKED_INTEGER_KEYS);
  if (!content || Object.hasOwn(content, 'role_id')) return undefined;
  const permissions = parsePermissionBits(content.permissions);
  const { legacy } = content;
  if (permissions === undefined) return undefined;
  if (isAbsent(legacy)) return { permissions };
  if (!isTextList(legacy)) return undefined;
  const written = [...new Set(legacy.filter((id) => parseHexId(id)))].sort().slice(0, MAX_LEGACY_CHANNELS);
  return { permissions, legacy: [...new Set(written.map((id) => id.toLowerCase()))].sort() };
}

export function serializeEveryone(permissions: bigint, legacy?: Iterable<Hex64>): string {
  return JSON.stringify({ permissions: permissions.toString(), ...(legacy && { legacy: [...legacy].sort() }) });
}

function parseColor(value: unknown): number | undefined {
  if (value === undefined) return 0;
  const color = boundedBigInt(value, BigInt(MAX_ROLE_COLOR));
  return color === undefined ? undefined : Number(color);
}

function parseScope(value: unknown): Role['scope'] | undefined {
  if (!isRecord(value)) return undefined;
  if (value.kind === 'server') return { kind: 'server' };
  const channelId = value.channel_id;
  return value.kind === 'channel' && typeof channelId === 'string' ? { kind: 'channel', channelId } : undefined;
}

/** Unknown fields. Parsed with plain numbers, so that they can be serialised again. */
function extraOf(text: string, known: readonly string[]): Pick<Role, 'extra'> {
  const unknown = Object.entries(parseStrictObject(text) ?? {}).filter(([key]) => !known.includes(key));
  return unknown.length > 0 ? { extra: Object.fromEntries(unknown) } : {};
}
