// A profile (kind 0) is written like a list: each field of its JSON object is one item, in place of the encrypted tags
// of other lists.
import { parseJsonObject } from '#src/core/shapes.ts';
import type { ListTag } from './list-tags.ts';

export const PROFILE_KIND = 0;

const ENTRY = 'entry';

export const profileTags = (content: string): ListTag[] =>
  Object.entries(parseJsonObject(content) ?? {}).map(([name, value]) => [ENTRY, name, value]);

export const profileContent = (tags: readonly ListTag[]): string =>
  JSON.stringify(Object.fromEntries(tags.map(([, name, value]) => [name, value])));
