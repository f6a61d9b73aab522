// Parses a fragment of the list. Any invalid part rejects the whole fragment, because writing back an incomplete list
// would delete the rest.
import { mergeCommunityLists } from './merge-community-lists.ts';
import { EMPTY_LIST } from './live-entries.ts';
import { countAt, objectAt, optionalListAt, parseEntry, parseTombstone } from './parse-list.ts';
import type { CommunityList, CommunityListFragment } from './types.ts';

/** Throws an error that names the first invalid value. Never includes the text, which contains keys. */
export function parseCommunityListFragment(text: string): CommunityListFragment {
  const { entries, frags, tombstones, ...extra } = objectAt(parseJson(text), 'fragment');
  return {
    ...extra,
    frags: countAt(frags, 'frags'),
    entries: optionalListAt(entries, 'entries').map(parseEntry),
    tombstones: optionalListAt(tombstones, 'tombstones').map(parseTombstone),
  };
}

/** Merges the fragments into the list. For fields in several fragments, the first one's value is used. */
export function decodeCommunityListFragments(fragments: readonly CommunityListFragment[]): CommunityList {
  return fragments.reduceRight<CommunityList>((later, fragment) => {
    const { frags: _, ...list } = fragment;
    return mergeCommunityLists(later, list);
  }, EMPTY_LIST);
}

/** The built-in error would quote the text. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error('fragment is not JSON');
  }
}
