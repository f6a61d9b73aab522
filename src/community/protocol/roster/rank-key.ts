// Rank keys order ranked roles, categories and channels. There is room for a new key between almost any two, so
// moving one role rewrites one role. Keys compare as plain text, and a smaller key stands higher.

// A key ending in "0" would leave no room before it.
const RANK_KEY = /^[0-9A-Za-z]{0,31}[1-9A-Za-z]$/;

export const isValidRankKey = (key: unknown): key is string => typeof key === 'string' && RANK_KEY.test(key);

/** Each distinct key's place in their order, from 1. */
export function rankPositions(keys: Iterable<string>): Map<string, number> {
  return new Map([...new Set(keys)].sort().map((key, index) => [key, index + 1]));
}
