// Parses and serialises permission overwrites of channels and categories, and the link of a channel to a category's
// permissions.
import { isRecord } from '#src/core/shapes.ts';
import { isTainted, parseStrictObject } from '../json/strict-json.ts';
import type { Hex64, PermissionOverwrite } from '../types.ts';
import { RANKED_INTEGER_KEYS, isAbsent, parseHexId, parsePermissionBits } from './content-values.ts';
import { OVERWRITE_PERMISSIONS } from './permissions.ts';

export function parseOverwrite(text: string): PermissionOverwrite | undefined {
  const content = parseStrictObject(text, RANKED_INTEGER_KEYS);
  const scope = parseHexId(content?.scope);
  const target = parseTarget(content?.target);
  const allow = parsePermissionBits(content?.allow);
  const deny = parsePermissionBits(content?.deny);
  if (!scope || !target || allow === undefined || deny === undefined) return undefined;
  return { scope, target, allow: allow & OVERWRITE_PERMISSIONS, deny: deny & OVERWRITE_PERMISSIONS };
}

function parseTarget(value: unknown): PermissionOverwrite['target'] | undefined {
  if (!isRecord(value) || isTainted(value)) return undefined;
  const { kind } = value;
  if (kind === 'everyone') return isAbsent(value.id) ? { kind } : undefined;
  const id = parseHexId(value.id);
  return id && (kind === 'role' || kind === 'member') ? { kind, id } : undefined;
}

export function serializeOverwrite({ scope, target, allow, deny }: PermissionOverwrite): string {
  return JSON.stringify({
    scope,
    target: target.kind === 'everyone' ? { kind: target.kind } : { kind: target.kind, id: target.id },
    allow: allow.toString(),
    deny: deny.toString(),
  });
}

export interface ChannelSync {
  readonly channel: Hex64;
  /** The category whose overwrites replace the channel's own. */
  readonly category?: Hex64;
}

export function parseChannelSync(text: string): ChannelSync | undefined {
  const content = parseStrictObject(text);
  const channel = parseHexId(content?.channel);
  if (!channel || !(isAbsent(content?.sync) || typeof content?.sync === 'string')) return undefined;
  const category = parseHexId(content?.sync);
  return { channel, ...(category && { category }) };
}

export function serializeChannelSync(channel: Hex64, category?: Hex64): string {
  return JSON.stringify({ channel, ...(category !== undefined && { sync: category }) });
}
