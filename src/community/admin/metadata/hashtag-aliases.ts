// A community's metadata can define hashtags as aliases of another one.
import { isRecord } from '#src/core/shapes.ts';
import type { CommunityMetadata } from '#src/community/protocol/types.ts';

export const HASHTAG_ALIASES_KEY = 'app.ostrel.hashtagAliases.v1';

/** By canonical tag, its aliases. No tag appears twice. */
export type HashtagAliases = Readonly<Record<string, readonly string[]>>;

const MAX_LENGTH = 80;
/** Letters, digits and "_", with single hyphens between them. */
const HASHTAG = /^[\p{L}\p{N}_]+(?:-[\p{L}\p{N}_]+)*$/u;

/** Normalises a hashtag for comparison; `undefined` if it isn't valid. */
export function normalizeHashtag(text: unknown): string | undefined {
  if (typeof text !== 'string') return undefined;
  const tag = text.trim().replace(/^#+/, '').normalize('NFKC').toLowerCase();
  return tag.length <= MAX_LENGTH && HASHTAG.test(tag) ? tag : undefined;
}

/** Leaves out groups that are invalid or contain a tag of an earlier group. */
export function readHashtagAliases(metadata: CommunityMetadata | undefined): HashtagAliases {
  const custom = metadata?.['custom'];
  const groups = isRecord(custom) && Object.hasOwn(custom, HASHTAG_ALIASES_KEY) && custom[HASHTAG_ALIASES_KEY];
  if (!isRecord(groups)) return {};
  const used = new Set<string>();
  const read = Object.entries(groups).flatMap(([canonical, list]): [string, string[]][] => {
    if (normalizeHashtag(canonical) !== canonical || !Array.isArray(list) || used.has(canonical)) return [];
    const aliases = list.map(normalizeHashtag);
    if (!aliases.every((alias) => alias !== undefined && !used.has(alias))) return [];
    const others = [...new Set(aliases as string[])].filter((alias) => alias !== canonical);
    for (const tag of [canonical, ...others]) used.add(tag);
    return [[canonical, others]];
  });
  return Object.fromEntries(read);
}

/** All hashtags equivalent to this one, the canonical one first. */
export function hashtagAliasGroup(text: string, aliases: HashtagAliases): readonly string[] {
  const tag = normalizeHashtag(text);
  if (tag === undefined) return [];
  const group = Object.entries(aliases).find(([canonical, others]) => canonical === tag || others.includes(tag));
  return group ? [group[0], ...group[1]] : [tag];
}

export const withHashtagAliases = (metadata: CommunityMetadata, aliases: HashtagAliases): CommunityMetadata => ({
  ...metadata,
  custom: { ...(isRecord(metadata.custom) && metadata.custom), [HASHTAG_ALIASES_KEY]: aliases },
});
