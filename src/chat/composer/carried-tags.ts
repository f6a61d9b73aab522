// Tags of a shared or forwarded text. They are kept as long as the text still uses them.
import { imetaTagUrl } from '#src/core/profiles/imeta.ts';

/** Media and emoji that already have tags. */
export interface TaggedMedia {
  readonly urls?: Iterable<string>;
  readonly shortcodes?: Iterable<string>;
}

/** The first tag for each attachment and custom emoji that the content contains. */
export function carryMediaTags(
  tags: readonly (readonly string[])[],
  content: string,
  { shortcodes = [], urls = [] }: TaggedMedia = {},
): string[][] {
  const seenUrls = new Set(urls);
  const seenShortcodes = new Set(shortcodes);
  const isNew = (seen: Set<string>, name: string) => !seen.has(name) && Boolean(seen.add(name));
  return tags
    .filter((tag) => {
      const url = imetaTagUrl(tag);
      if (url) return content.includes(url) && isNew(seenUrls, url);
      const [name, shortcode, picture] = tag;
      if (name !== 'emoji' || !shortcode || !picture) return false;
      return content.includes(`:${shortcode}:`) && isNew(seenShortcodes, shortcode);
    })
    .map((tag) => [...tag]);
}
