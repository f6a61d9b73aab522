/** Of the sizes of both sets: then at least 0.6 of all their words are common (Jaccard). */
const MIN_SHARED = 3 / 8;
/** With how many texts before it each one is compared. */
const MAX_COMPARISONS = 256;

export interface DatedText {
  readonly id: string;
  readonly ms: number;
  readonly words: ReadonlySet<string>;
}

/** What was found when a text was last compared, with the text that stood before it then. */
interface Comparison {
  readonly before?: string;
  /** How many texts were compared, and how far back the similar ones stand. */
  readonly reach: number;
  readonly similar: readonly number[];
}

/** By the words of the text. They hold no other text, so that the memory goes with the row. */
const comparisons = new WeakMap<ReadonlySet<string>, Comparison>();

/**
 * For each text the place of the first one that it resembles, directly or over others; else its own. The texts are in
 * the order of their times, and compared with those of the last `windowMs`.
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
  // How many texts in a row stand behind the same one as last time. Those needn't be compared again.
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

/** Gives up as soon as too many words differ, which with most texts is soon. */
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
