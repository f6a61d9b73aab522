import { type ImetaInfo, parseImetaTags } from '#src/core/profiles/imeta.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import type { Tags } from '#src/core/nostr/tags.ts';

export type MessageAttachment = Pick<
  ImetaInfo,
  'url' | 'thumbnail' | 'mime' | 'name' | 'size' | 'encryption' | 'dim' | 'blurhash' | 'fallbacks' | 'spoiler'
>;

const FILE_LINK = /\.(?:png|jpe?g|gif|webp|avif|bmp|svg|mp4|webm|mp3|ogg|wav|pdf|zip)(?:\?.*)?$/i;
const IMAGE_LINK = /\.(?:png|jpe?g|gif|webp|avif|bmp)$/i;

/** The files in the message's tags or, if there are none, the file links in its text. */
export function messageAttachments(content: string, tags: Tags): MessageAttachment[] {
  const named = [...parseImetaTags(tags).values()].filter(({ url }) => isPublic(url));
  if (named.length > 0) {
    return named.map(({ blurhash, dim, encryption, fallbacks, mime, name, size, spoiler, thumbnail, url }) => ({
      url,
      ...(isPublic(thumbnail) && { thumbnail }),
      mime,
      name,
      size,
      encryption,
      dim,
      blurhash,
      fallbacks,
      spoiler,
    }));
  }
  const links = content.match(/https?:\/\/\S+/gi) ?? [];
  return links.filter((url) => FILE_LINK.test(url) && isPublic(url)).map((url) => ({ url }));
}

/** SVG images count as files, because they can contain scripts. */
export function isImageAttachment({ mime, url }: Pick<MessageAttachment, 'mime' | 'url'>): boolean {
  return mime ? mime.startsWith('image/') && mime !== 'image/svg+xml' : IMAGE_LINK.test(url);
}

export const imageAttachmentsWithDims = ({ content, tags }: { readonly content: string; readonly tags: Tags }) =>
  messageAttachments(content, tags)
    .filter(isImageAttachment)
    .map(({ blurhash, dim, encryption, fallbacks, mime, spoiler, url }) => ({
      url,
      encryption,
      mime,
      dim,
      blurhash,
      fallbacks,
      spoiler,
    }));

const isPublic = (url: string | undefined): boolean => sanitizeUrl(url) !== undefined && !isPrivateHost(url);
