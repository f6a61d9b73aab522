import { parseImetaTags } from '#src/core/profiles/imeta.ts';

/** Removes the tags of files whose URLs the author has deleted from the text of an edited message. */
export function withoutRemovedFiles(tags: string[][], before: string, after: string): string[][] {
  const isRemoved = (url: string) => before.includes(url) && !after.includes(url);
  return tags.filter((tag) => tag[0] !== 'imeta' || ![...parseImetaTags([tag]).keys()].some(isRemoved));
}
