import { isRecord, isTextList } from '#src/core/shapes.ts';
import { isTainted, parseStrictObject } from '../json/strict-json.ts';
import type { Hex64 } from '../types.ts';
import { RANKED_INTEGER_KEYS, parseHexId, parsePermissionBits } from './content-values.ts';
import { isValidRankKey } from './rank-key.ts';

/** Permissions that a member keeps for the editions in `heads`, as if from a role of that rank. */
export interface TenureRank {
  readonly rank: string;
  readonly permissions: bigint;
  readonly heads: readonly Hex64[];
}

export interface Tenure {
  /** Any string from the edition. Only a public key can match a member. */
  readonly member: string;
  readonly sealed: readonly TenureRank[];
}

export const MAX_TENURE_RANKS = 16;
export const MAX_TENURE_HEADS = 512;

export function parseTenure(text: string): Tenure | undefined {
  const content = parseStrictObject(text, RANKED_INTEGER_KEYS);
  if (!content || typeof content.member !== 'string') return undefined;
  const { sealed = [] } = content;
  if (!Array.isArray(sealed)) return undefined;
  const ranks = sealed.map(parseTenureRank);
  if (!ranks.every((entry) => entry !== undefined)) return undefined;
  const valid = ranks.filter(({ rank }) => isValidRankKey(rank));
  return { member: content.member.toLowerCase(), sealed: valid.slice(0, MAX_TENURE_RANKS) };
}

function parseTenureRank(value: unknown): TenureRank | undefined {
  if (!isRecord(value) || isTainted(value)) return undefined;
  const permissions = parsePermissionBits(value.permissions);
  const { rank, heads = [] } = value;
  if (typeof rank !== 'string' || permissions === undefined || !isTextList(heads)) return undefined;
  return { rank, permissions, heads: heads.flatMap((hash) => parseHexId(hash) ?? []).slice(0, MAX_TENURE_HEADS) };
}

export function serializeTenure(member: string, sealed: readonly TenureRank[]): string {
  return JSON.stringify({
    member,
    sealed: sealed.map(({ rank, permissions, heads }) => ({ rank, permissions: permissions.toString(), heads })),
  });
}
