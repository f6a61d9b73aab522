import { GIF_HOSTS } from '#src/core/config/deployment.ts';
import { isWebxdcMime } from '#src/core/media/file-types.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import type { FileToken } from '#src/chat/render/text/types.ts';

/** Browsers can't play videos of these types, so they can only be saved. */
const OLD_FILM_TYPE =
  /^video\/(?:x-msvideo|vnd\.avi|avi|msvideo|x-ms-wmv|x-ms-asf|x-flv|flv|mpeg|vnd\.rn-realvideo|divx)$/i;
/** Starts matching only at "/", because a name can be as long as a message and must not be searched repeatedly. */
const OLD_FILM = /(?:^|\/)\.*[^/.][^/]*\.(?:avi|flv|wmv|asf|mpe?g|vob|rm|rmvb|divx)$/i;

export type FileKind = 'audio' | 'video' | 'gif' | 'old film' | 'file' | 'app';

/** Determines which component shows the file. */
export function fileKindOf({ type, url, mime = '' }: FileToken): FileKind {
  if (type === 'file-embed') return 'file';
  const { hostname = '', pathname = '' } = parseUrl(url) ?? {};
  if (isWebxdcMime(mime)) return 'app';
  if (mime.startsWith('audio/')) return 'audio';
  if (OLD_FILM_TYPE.test(mime) || OLD_FILM.test(pathname)) return 'old film';
  // A video used as a GIF, recognised by its service or by a name such as "cat.gif.mp4".
  const isMovingPicture =
    GIF_HOSTS.some((host) => `.${hostname}`.endsWith(`.${host}`)) || /\.gif\.(?:mp4|webm)$/i.test(pathname);
  return isMovingPicture ? 'gif' : 'video';
}
