// Parsers for values that several roster contents share. The strict JSON reader returns integers under these keys as
// bigints, so numbers of any other type are rejected.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { isHex64 } from '#src/core/contracts/ids.ts';
import type { Hex64 } from '../types.ts';

export const RANKED_INTEGER_KEYS: ReadonlySet<string> = new Set(['permissions', 'allow', 'deny', 'color', 'position']);

const UINT64_END = 1n << 64n;

/** Permissions are sent as decimal strings. Exact integers are accepted too. */
export function parsePermissionBits(value: unknown): bigint | undefined {
  const bits = readInteger(value);
  return bits !== undefined && bits >= 0n && bits < UINT64_END ? bits : undefined;
}

function readInteger(value: unknown): bigint | undefined {
  if (typeof value === 'bigint') return value;
  if (typeof value === 'string') return /^\d+$/.test(value) ? BigInt(value) : undefined;
  return typeof value === 'number' && Number.isSafeInteger(value) ? BigInt(value) : undefined;
}

/** Accepts 64 hex characters in either case and returns them in lower case. */
export function parseHexId(value: unknown): Hex64 | undefined {
  const id = typeof value === 'string' ? value.toLowerCase() : undefined;
  return isHex64(id) ? id : undefined;
}

export const isAbsent = (value: unknown): value is null | undefined => value === undefined || value === null;

export const isAtMostBytes = (text: string, max: number): boolean => utf8ToBytes(text).length <= max;
