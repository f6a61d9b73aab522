import type { KvSelector } from '../contracts/store.ts';

export interface KvRange {
  /** The first key of the range. */
  readonly lower?: string;
  /** The first key after the range. */
  readonly upper?: string;
  readonly prefix: string;
  /** No key can be within the bounds. */
  readonly empty: boolean;
  /** False when stores may sort the bounds differently. Then test each key with `inKvRange`. */
  readonly exact: boolean;
}

const SURROGATE = /[\uD800-\uDFFF]/;

export function resolveKvSelector({ prefix = '', start, end }: KvSelector): KvRange {
  if (prefix && start !== undefined && end !== undefined) {
    throw new TypeError('A KV selector cannot combine a prefix with both start and end');
  }
  const limit = behindPrefix(prefix);
  const lower = start !== undefined && start > prefix ? start : prefix || undefined;
  const upper = end !== undefined && (limit === undefined || end < limit) ? end : limit;
  return {
    lower,
    upper,
    prefix,
    empty: lower !== undefined && upper !== undefined && lower >= upper,
    exact: !(prefix && limit === undefined) && !SURROGATE.test(lower ?? '') && !SURROGATE.test(upper ?? ''),
  };
}

export const inKvRange = (key: string, { lower, upper, prefix }: KvRange): boolean =>
  key.startsWith(prefix) && (lower === undefined || key >= lower) && (upper === undefined || key < upper);

/** The smallest string after all that begin with `prefix`. */
function behindPrefix(prefix: string): string | undefined {
  const last = prefix.charCodeAt(prefix.length - 1);
  if (!prefix || last === 0xffff) return undefined;
  return prefix.slice(0, -1) + String.fromCharCode(last + 1);
}
