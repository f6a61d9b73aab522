import { type HashtagAliases, normalizeHashtag } from '#src/community/admin/metadata/hashtag-aliases.ts';

/** Adds a synonym. `undefined` if one of the tags is invalid or already a synonym. */
export function withSynonym(groups: HashtagAliases, first: string, second: string): HashtagAliases | undefined {
  const [canonical, synonym] = [normalizeHashtag(first), normalizeHashtag(second)];
  if (!canonical || !synonym || canonical === synonym) return undefined;
  const synonyms = new Set(Object.values(groups).flat());
  if (synonyms.has(canonical) || synonyms.has(synonym) || Object.hasOwn(groups, synonym)) return undefined;
  const known = Object.hasOwn(groups, canonical) ? groups[canonical]! : [];
  return { ...groups, [canonical]: [...known, synonym] };
}
