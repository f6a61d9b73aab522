import { IMAGE_URL_PATTERN, mediaUrlsIn } from '#src/core/media/media-url-patterns.ts';
import { imetaFromTagPairs, parseImetaTags, type ImetaInfo } from '#src/core/profiles/imeta.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

/** NIP-17: a message that is nothing but a file, whose address is its text. */
const FILE_KIND = 15;

export type MessageImage = Pick<ImetaInfo, 'url' | 'encryption' | 'mime' | 'dim' | 'blurhash' | 'fallbacks'>;

/** The picture that stands for a message in previews. One behind a spoiler hides those after it too. */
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
