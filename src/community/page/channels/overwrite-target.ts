import type { PermissionOverwrite } from '#src/community/protocol/types.ts';

export type OverwriteTarget = PermissionOverwrite['target'];
/** "everyone", "role:" and an id, or "member:" and a public key. For select options, whose values are strings. */
export type OverwriteTargetKey = string;

export const EVERYONE_KEY: OverwriteTargetKey = 'everyone';

export const overwriteTargetKey = (target: OverwriteTarget): OverwriteTargetKey =>
  target.kind === 'everyone' ? EVERYONE_KEY : `${target.kind}:${target.id}`;

export function parseOverwriteTargetKey(key: OverwriteTargetKey): OverwriteTarget {
  if (key === EVERYONE_KEY) return { kind: 'everyone' };
  const at = key.indexOf(':');
  return { kind: key.slice(0, at) === 'role' ? 'role' : 'member', id: key.slice(at + 1) };
}
