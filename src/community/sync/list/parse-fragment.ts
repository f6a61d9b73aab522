// Reads the text of a fragment. A fragment with anything out of order is refused as a whole: whoever took half of it for
// the list would write the other half away.
import { mergeCommunityLists } from './merge-community-lists.ts';
import { EMPTY_LIST } from './live-entries.ts';
import { countAt, objectAt, optionalListAt, parseEntry, parseTombstone } from './parse-list.ts';
import type { CommunityList, CommunityListFragment } from './types.ts';

/** Throws an error that names the first value out of order, and never quotes it: the text is full of keys. */
export function parseCommunityListFragment(text: string): CommunityListFragment {
  const { entries, frags, tombstones, ...extra } = objectAt(parseJson(text), 'fragment');
  return {
    ...extra,
    frags: countAt(frags, 'frags'),
    entries: optionalListAt(entries, 'entries').map(parseEntry),
    tombstones: optionalListAt(tombstones, 'tombstones').map(parseTombstone),
  };
}

/** The fragments together are the list. Of members that several have, the first one's stay. */
export function decodeCommunityListFragments(fragments: readonly CommunityListFragment[]): CommunityList {
  return fragments.reduceRight<CommunityList>((later, fragment) => {
    const { frags: _, ...list } = fragment;
    return mergeCommunityLists(later, list);
  }, EMPTY_LIST);
}

/** The engine's own error would quote the text. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error('fragment is not JSON');
  }
}
