// Ranks people by how well they match a search text. All searches for people use this order.
import type { Rumor } from '#src/core/contracts/events.ts';
import { plainLetters } from '#src/core/plain-letters.ts';
import type { ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { currentLocale } from '#src/i18n/translate.ts';

/** A search result. */
export interface ProfileCandidate {
  readonly pubkey: string;
  readonly metadata: ProfileMetadata;
  /** The kind 0 event. Empty if the profile isn't known. */
  readonly event: Rumor;
}

type NamedPerson = Pick<ProfileCandidate, 'pubkey' | 'metadata'>;

/** Whether each word of the query occurs in the person's names or NIP-05 address. */
export function profileMatchesQuery({ metadata }: Pick<ProfileCandidate, 'metadata'>, query: string): boolean {
  const words = wordsOf(query);
  const { all } = textsOf(metadata);
  return words.length > 0 && words.every((word) => all.includes(word));
}

/** How well a person matches the query. Lower is better. */
export function profileMatchScore({ metadata }: Pick<ProfileCandidate, 'metadata'>, query: string): number {
  return wordsOf(query).reduce((score, word) => score + wordMatchScore(textsOf(metadata), word), 0);
}

function wordMatchScore({ address, all, names }: SearchTexts, word: string): number {
  if (names.some((name) => name.startsWith(word))) return 0;
  const containing = names.filter((name) => name.includes(word));
  if (containing.some((name) => name.split(/[^\p{L}\p{N}]+/u).some((part) => part.startsWith(word)))) return 1;
  const localPart = address.includes('@') && !address.startsWith('_@') ? address.slice(0, address.indexOf('@')) : '';
  if (localPart.startsWith(word)) return 2;
  if (containing.length > 0) return 3;
  return all.includes(word) ? 4 : 5;
}

export const profileSortName = ({ metadata, pubkey }: NamedPerson): string =>
  (metadata.name || metadata.display_name || pubkey).toLowerCase();

/** Sorts by match, then by name. */
export const rankProfiles = <Person extends NamedPerson>(
  profiles: readonly Person[],
  query: string,
  limit = Infinity,
): Person[] => sortBy(profiles, (profile) => [profileMatchScore(profile, query), profileSortName(profile)], limit);

type SortKeys = readonly (number | string)[];

/** Sorts by numbers and texts, and computes the keys of each item only once. The sort is stable. */
export function sortBy<Item>(items: readonly Item[], keysOf: (item: Item) => SortKeys, limit = Infinity): Item[] {
  const { compare } = new Intl.Collator(currentLocale());
  const order = (first: { readonly keys: SortKeys }, second: { readonly keys: SortKeys }): number => {
    for (const [index, key] of first.keys.entries()) {
      const other = second.keys[index] ?? '';
      const difference = typeof key === 'number' ? key - Number(other) : compare(key, String(other));
      if (difference !== 0) return difference;
    }
    return 0;
  };
  const keyed = items.map((item) => ({ item, keys: keysOf(item) }));
  const sorted = limit < items.length ? firstOf(keyed, order, limit) : keyed.toSorted(order);
  return sorted.map(({ item }) => item);
}

/** A list shows ten of thousands of people, and changes with each letter, so only the best ones are sorted. */
function firstOf<Item>(items: readonly Item[], order: (first: Item, second: Item) => number, limit: number): Item[] {
  const best: Item[] = [];
  for (const item of items) {
    let at = best.length;
    for (let other = best[at - 1]; other !== undefined && order(item, other) < 0; other = best[at - 1]) at--;
    if (at < limit) best.splice(at, 0, item);
    if (best.length > limit) best.pop();
  }
  return best;
}

/** The last query is cached, because each key press compares it with thousands of profiles. */
let typed: { readonly query: string; readonly words: readonly string[] } = { query: '', words: [] };

function wordsOf(query: string): readonly string[] {
  if (typed.query !== query) typed = { query, words: plainLetters(query).split(/\s+/).filter(Boolean) };
  return typed.words;
}

/** What a query is compared with. */
interface SearchTexts {
  readonly names: readonly string[];
  readonly address: string;
  readonly all: string;
}

const searchTexts = new WeakMap<ProfileMetadata, SearchTexts>();

/**
 * Computed once per profile. Code that loads thousands of profiles calls this in advance, so that the first letter of a
 * search isn't delayed.
 */
export function textsOf(metadata: ProfileMetadata): SearchTexts {
  let texts = searchTexts.get(metadata);
  if (!texts) {
    const names = [metadata.name, metadata.display_name].flatMap((text) => (text ? [plainLetters(text)] : []));
    const address = metadata.nip05?.toLowerCase() ?? '';
    texts = { names, address, all: [...names, address].join(' ') };
    searchTexts.set(metadata, texts);
  }
  return texts;
}
