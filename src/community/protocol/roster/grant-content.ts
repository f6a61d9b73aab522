import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isTextList } from '#src/core/shapes.ts';
import { parseStrictObject } from '../json/strict-json.ts';
import type { Grant } from '../types.ts';
import { isAbsent, parseHexId } from './content-values.ts';

const MAX_ROLES_OF_MEMBER = 64;
const MAX_CONTROL_WRAP_LENGTH = 1024;

export function parseGrant(text: string): Grant | undefined {
  const content = parseStrictObject(text);
  const member = parseHexId(content?.member);
  if (!content || !member) return undefined;
  const { role_ids: roleIds = [], control_wrap: controlWrap } = content;
  if (!isTextList(roleIds) || !(isAbsent(controlWrap) || typeof controlWrap === 'string')) return undefined;
  return {
    member: member as Pubkey,
    roleIds: roleIds.slice(0, MAX_ROLES_OF_MEMBER),
    ...(controlWrap && controlWrap.length <= MAX_CONTROL_WRAP_LENGTH && { controlWrap }),
  };
}

export function serializeGrant({ member, roleIds, controlWrap }: Grant): string {
  return JSON.stringify({ member, role_ids: roleIds, ...(controlWrap !== undefined && { control_wrap: controlWrap }) });
}
