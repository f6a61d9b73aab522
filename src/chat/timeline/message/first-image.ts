import { IMAGE_URL_PATTERN, mediaUrlsIn } from '#src/core/media/media-url-patterns.ts';
import { imetaFromTagPairs, parseImetaTags, type ImetaInfo } from '#src/core/profiles/imeta.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

/** A message that consists only of a file, whose URL is its text (NIP-17). */
const FILE_KIND = 15;

export type MessageImage = Pick<ImetaInfo, 'url' | 'encryption' | 'mime' | 'dim' | 'blurhash' | 'fallbacks'>;

/** The image that represents a message in previews. If the first one is a spoiler, no image is shown. */
export function firstImageOf({
  content,
  kind,
  tags,
}: Pick<TimelineMessage, 'content' | 'kind' | 'tags'>): MessageImage | undefined {
  const file = kind === FILE_KIND ? imetaFromTagPairs(content.trim(), tags) : undefined;
  if (file && isImage(file)) return summaryOf(file);
  const attached = [...parseImetaTags(tags).values()].find(isImage);
  if (attached) return attached.spoiler ? undefined : summaryOf(attached);
  const linked = mediaUrlsIn(content).find(({ url }) => IMAGE_URL_PATTERN.test(url));
  return linked && { url: linked.url };
}

const isImage = ({ mime, url }: ImetaInfo): boolean => mime?.startsWith('image/') || IMAGE_URL_PATTERN.test(url);

const summaryOf = ({ blurhash, dim, encryption, fallbacks, mime, url }: ImetaInfo): MessageImage => ({
  url,
  encryption,
  mime,
  dim,
  blurhash,
  fallbacks,
});
