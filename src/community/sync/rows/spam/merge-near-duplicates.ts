/** Minimum overlap relative to the sum of both set sizes. Corresponds to a Jaccard index of 0.6. */
const MIN_SHARED = 3 / 8;
/** Maximum number of earlier texts with which each one is compared. */
const MAX_COMPARISONS = 256;

export interface DatedText {
  readonly id: string;
  readonly ms: number;
  readonly words: ReadonlySet<string>;
}

/** The result of a text's last comparison, and the text that preceded it at the time. */
interface Comparison {
  readonly before?: string;
  /** How many texts were compared, and the distances to the similar ones. */
  readonly reach: number;
  readonly similar: readonly number[];
}

/**
 * Keyed by the text's word set. Doesn't reference other texts, so that entries are garbage-collected with their row.
 */
const comparisons = new WeakMap<ReadonlySet<string>, Comparison>();

/**
 * For each text, the index of the first similar one, directly or through others; otherwise its own index. The texts
 * must be sorted by time, and are compared with those of the last `windowMs`.
 */
export function mergeNearDuplicates(texts: readonly DatedText[], windowMs: number): number[] {
  const roots = texts.map((_, place) => place);
  const rootOf = (place: number): number => {
    let root = place;
    while (roots[root] !== root) root = roots[root] ?? root;
    roots[place] = root;
    return root;
  };
  let start = 0;
  // Number of consecutive texts whose predecessor is the same as in the last comparison. These needn't be compared
  // again.
  let unchanged = 0;
  for (const [place, { ms, words }] of texts.entries()) {
    while (ms - (texts[start]?.ms ?? ms) > windowMs) start++;
    const reach = Math.min(place - start, MAX_COMPARISONS);
    const before = texts[place - 1]?.id;
    let known = comparisons.get(words);
    unchanged = known && known.before === before ? unchanged + 1 : 0;
    if (!known || unchanged === 0 || unchanged < reach || known.reach !== reach) {
      known = { before, reach, similar: findSimilar(texts, place, reach) };
      comparisons.set(words, known);
    }
    for (const distance of known.similar) {
      const [a, b] = [rootOf(place), rootOf(place - distance)];
      roots[Math.max(a, b)] = Math.min(a, b);
    }
  }
  return roots.map((_, place) => rootOf(place));
}

function findSimilar(texts: readonly DatedText[], place: number, reach: number): number[] {
  const similar: number[] = [];
  const words = texts[place]?.words ?? new Set();
  for (let distance = 1; distance <= reach; distance++) {
    const earlier = texts[place - distance];
    if (earlier && areSimilar(words, earlier.words)) similar.push(distance);
  }
  return similar;
}

/** Stops as soon as too many words differ, which is early for most texts. */
function areSimilar(a: ReadonlySet<string>, b: ReadonlySet<string>): boolean {
  const minShared = MIN_SHARED * (a.size + b.size);
  let possible = Math.min(a.size, b.size);
  if (possible < minShared) return false;
  const [small, large] = a.size < b.size ? [a, b] : [b, a];
  for (const word of small) {
    if (!large.has(word) && --possible < minShared) return false;
  }
  return true;
}
