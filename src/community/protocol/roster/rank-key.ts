// Rank keys define the order of ranked roles, categories and channels. A new key fits between almost any two, so moving
// one role rewrites only that role. Keys are compared as strings; a smaller key ranks higher.

// Excludes keys ending in "0", because none would fit before them.
const RANK_KEY = /^[0-9A-Za-z]{0,31}[1-9A-Za-z]$/;

export const isValidRankKey = (key: unknown): key is string => typeof key === 'string' && RANK_KEY.test(key);

/** Numbers the distinct keys in ascending order, starting with 1. */
export function rankPositions(keys: Iterable<string>): Map<string, number> {
  return new Map([...new Set(keys)].sort().map((key, index) => [key, index + 1]));
}
