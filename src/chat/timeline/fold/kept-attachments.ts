import { parseImetaTags } from '#src/core/profiles/imeta.ts';

/** The tags of an edited message without the files whose addresses its author has taken out of the text. */
export function withoutRemovedFiles(tags: string[][], before: string, after: string): string[][] {
  const isRemoved = (url: string) => before.includes(url) && !after.includes(url);
  return tags.filter((tag) => tag[0] !== 'imeta' || ![...parseImetaTags([tag]).keys()].some(isRemoved));
}
