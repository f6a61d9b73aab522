// Collects the media referenced in a message's attachments and text.
import type { Rumor } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { mediaHashOfUrl } from '#src/core/media/media-hash.ts';
import { withoutTrailing } from '#src/core/without-trailing.ts';

export interface MediaRefs {
  readonly urls: Set<string>;
  readonly hashes: Set<string>;
}

const URL_ENTRIES: ReadonlySet<string> = new Set(['url', 'thumb', 'image', 'fallback']);
const HASH_ENTRIES: ReadonlySet<string> = new Set(['x', 'ox']);
const LINK = /https?:\/\/[^\s<>|"]+/gi;
const SENTENCE_MARKS = '.,;:!?\'")]}';

/** Adds to `refs` if it is passed. */
export function collectMediaRefs(
  tags: Rumor['tags'],
  content: string,
  refs: MediaRefs = { urls: new Set(), hashes: new Set() },
): MediaRefs {
  for (const [name, ...entries] of tags) {
    if (name !== 'imeta') continue;
    for (const entry of entries) {
      const [key, value] = splitEntry(entry);
      if (URL_ENTRIES.has(key) && value) refs.urls.add(value);
      if (HASH_ENTRIES.has(key) && isHex64(value.toLowerCase())) refs.hashes.add(value.toLowerCase());
    }
  }
  for (const [link] of content.matchAll(LINK)) refs.urls.add(withoutTrailing(link, SENTENCE_MARKS));
  for (const url of refs.urls) {
    const hash = mediaHashOfUrl(url);
    if (hash) refs.hashes.add(hash);
  }
  return refs;
}

function splitEntry(entry: string): [key: string, value: string] {
  const blank = entry.indexOf(' ');
  return blank < 0 ? [entry, ''] : [entry.slice(0, blank), entry.slice(blank + 1)];
}
