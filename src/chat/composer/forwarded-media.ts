// The media tags of a message that is forwarded to another chat.
import { buildImetaTag, imetaTagUrl } from '#src/core/profiles/imeta.ts';
import { carryMediaTags } from './carried-tags.ts';

const FILE_MESSAGE_KIND = 15;

interface ForwardedMessage {
  readonly kind: number;
  readonly content: string;
  readonly tags: readonly (readonly string[])[];
}

const FILE_FIELDS = ['x', 'ox', 'size', 'dim', 'blurhash', 'thumb', 'image'] as const;
const KEY_FIELDS = ['encryption-algorithm', 'decryption-key', 'decryption-nonce'] as const;

/** The tags needed to forward a message, or only the given part of its content. */
export function mediaTagsForContent(message: ForwardedMessage, content = message.content): string[][] {
  const carried = carryMediaTags(message.tags, content);
  const url = message.content.trim();
  const isNamed = !content.includes(url) || carried.some((tag) => imetaTagUrl(tag) === url);
  if (message.kind !== FILE_MESSAGE_KIND || isNamed || !/^https?:\/\//i.test(url)) return carried;
  // A message that consists only of a file describes it in separate tags instead of one `imeta` tag.
  const valueOf = (name: string) => message.tags.find(([key, value]) => key === name && value !== undefined)?.[1];
  const facts = [...FILE_FIELDS, ...KEY_FIELDS].map((name) => [name, valueOf(name)] as const);
  const tag = buildImetaTag([['url', url], ['m', valueOf('file-type') ?? valueOf('m')], ...facts]);
  return tag.length > 2 ? [...carried, tag] : carried;
}

/** Removes the URLs of files that are now attached. Keeps single empty lines of the text. */
export function removeUrlsFromText(text: string, urls: readonly string[]): string {
  const lines = text.split('\n').flatMap((line) => {
    const rest = urls
      .reduce((left, url) => left.replaceAll(url, ''), line)
      .replace(/[^\S\n]{2,}/g, ' ')
      .trim();
    return rest || !line.trim() ? [rest] : [];
  });
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
