// Tags that came along with a shared or forwarded text. They stay with it as long as it still uses them.
import { imetaTagUrl } from '#src/core/profiles/imeta.ts';

/** What is tagged already. */
export interface TaggedMedia {
  readonly urls?: Iterable<string>;
  readonly shortcodes?: Iterable<string>;
}

/** Of these tags, the first for each attachment and each custom emoji that the content names. */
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
