import { isWebxdcMime, mimeFromExtension, WEBXDC_MIME } from '#src/core/media/file-types.ts';
import { AUDIO_EXTENSIONS, IMAGE_EXTENSIONS, VIDEO_EXTENSIONS } from '#src/core/media/media-url-patterns.ts';
import type { ImetaInfo } from '#src/core/profiles/imeta.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { withoutDirectionOverrides } from './direction-overrides.ts';
import type { BlockToken, MediaFields } from './types.ts';

const IMAGE_ADDRESS = addressWithFile(IMAGE_EXTENSIONS);
const PLAYABLE_ADDRESS = addressWithFile([...VIDEO_EXTENSIONS, ...AUDIO_EXTENSIONS, 'xdc']);

/** The token for a URL in a text that is an image, playable media or a described file. */
export function mediaToken(
  url: string,
  info: ImetaInfo | undefined,
  declaredType: string | undefined,
  isImage: boolean,
): BlockToken | undefined {
  if (isImage || IMAGE_ADDRESS.test(url)) return imageToken(url, info && attachmentType(info), info);
  return describedToken(url, info, declaredType, PLAYABLE_ADDRESS.test(url));
}

/** The token for an attachment whose URL isn't in the text. */
export const attachmentToken = (url: string, info: ImetaInfo): BlockToken | undefined =>
  describedToken(url, info, undefined, false);

function describedToken(
  url: string,
  info: ImetaInfo | undefined,
  declaredType: string | undefined,
  isPlayable: boolean,
): BlockToken | undefined {
  const ownType = info && attachmentType(info);
  if (ownType?.startsWith('image/')) return imageToken(url, ownType, info);
  const type = ownType ?? declaredType ?? attachmentType({ url });
  const hasPlayableType = isWebxdcMime(type) || /^(?:audio|video)\//.test(type ?? '');
  const isMiniApp = !hasPlayableType && info?.webxdc !== undefined;
  const isMedia = isPlayable || hasPlayableType || isMiniApp;
  if (!isMedia && !info) return undefined;
  return {
    ...mediaFields(url, isMiniApp ? WEBXDC_MIME : (type ?? info?.mime), info),
    type: isMedia ? 'media-embed' : 'file-embed',
    name: info?.name && withoutDirectionOverrides(info.name),
    summary: info?.summary && withoutDirectionOverrides(info.summary),
    topic: info?.webxdc,
    size: info?.size ? Number(info.size) : undefined,
    waveform: info?.waveform,
    duration: info?.duration,
  };
}

const imageToken = (url: string, mime: string | undefined, info: ImetaInfo | undefined): BlockToken => ({
  ...mediaFields(url, mime, info),
  type: 'image-embed',
});

function mediaFields(url: string, mime: string | undefined, info: ImetaInfo | undefined): MediaFields {
  const thumb = sanitizeUrl(info?.thumbnail);
  return {
    url,
    encryption: info?.encryption,
    mime,
    dim: info?.dim,
    blurhash: info?.blurhash,
    fallbacks: info?.fallbacks?.filter((address) => sanitizeUrl(address)),
    alt: info?.alt && withoutDirectionOverrides(info.alt),
    spoiler: info?.spoiler,
    thumb: thumb === url ? undefined : thumb,
  };
}

/**
 * The declared MIME type, otherwise one derived from the extension of the URL or file name. A generic binary type is
 * ignored.
 */
function attachmentType({ url, mime, name }: ImetaInfo): string | undefined {
  if (isSpecificType(mime)) return mime;
  const file = parseUrl(url)?.pathname.split('/').at(-1) ?? '';
  const extension = /^.+\.([^.]+)$/.exec(file)?.[1];
  return [extension, name?.split('.').at(-1)]
    .map((text) => text && mimeFromExtension(text.toLowerCase()))
    .find(isSpecificType);
}

export const isSpecificType = (mime: string | undefined): mime is string =>
  Boolean(mime) && !mime?.startsWith('application/octet-stream');

/**
 * The extension must come after the host, because hosts can end like files, too. It needn't be at the end, because
 * services append sizes to file names.
 */
function addressWithFile(extensions: readonly string[]): RegExp {
  return new RegExp(String.raw`^https?:\/\/[^/?#]+[/?#]\S*\.(?:${extensions.join('|')})(?![a-z0-9])`, 'i');
}
