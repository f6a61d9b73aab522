// Assigns rank keys when roles, categories or channels are reordered.
import { isValidRankKey } from './rank-key.ts';

const ALPHABET = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz';
const MAX_LENGTH = 32;

/** Returns new keys for the moved items and for those whose key is invalid or out of order. All others keep theirs. */
export function reassignRankKeys(
  items: readonly { readonly id: string; readonly key?: string | undefined }[],
  movedIds: Iterable<string> = [],
): Map<string, string> {
  const moved = new Set(movedIds);
  const stays = (item: (typeof items)[number], last = ''): boolean =>
    !moved.has(item.id) && isValidRankKey(item.key) && item.key > last;
  const assigned = new Map<string, string>();
  let last: string | undefined;
  items.forEach((item, index) => {
    if (stays(item, last)) {
      last = item.key;
      return;
    }
    const next = items.slice(index + 1).find((later) => stays(later, last))?.key;
    const key = rankKeyBetween(last, next) ?? rankKeyBetween(last);
    if (key === undefined) return;
    assigned.set(item.id, key);
    last = key;
  });
  return assigned;
}

/** A key between the two, each of which is optional; `undefined` if there is no room. */
export function rankKeyBetween(prev = '', next?: string): string | undefined {
  if (prev && !isValidRankKey(prev)) return undefined;
  if (next !== undefined && (!isValidRankKey(next) || next <= prev)) return undefined;
  const key = prev && next === undefined ? keyAfter(prev) : midpoint(prev, next);
  return key.length <= MAX_LENGTH ? key : undefined;
}

function keyAfter(key: string): string {
  if (!key) return '1';
  const first = ALPHABET.indexOf(key.charAt(0));
  return ALPHABET[first + 1] ?? key.charAt(0) + keyAfter(key.slice(1));
}

function midpoint(low: string, high?: string): string {
  if (high !== undefined) {
    let common = 0;
    while (common < high.length && (low[common] ?? '0') === high[common]) common += 1;
    if (common > 0) return high.slice(0, common) + midpoint(low.slice(common), high.slice(common));
  }
  const lowIndex = low ? ALPHABET.indexOf(low.charAt(0)) : 0;
  const highIndex = high ? ALPHABET.indexOf(high.charAt(0)) : ALPHABET.length;
  if (highIndex - lowIndex > 1) return ALPHABET.charAt(Math.ceil((lowIndex + highIndex) / 2));
  if (high && high.length > 1) return high.charAt(0);
  return ALPHABET.charAt(lowIndex) + midpoint(low.slice(1));
}
