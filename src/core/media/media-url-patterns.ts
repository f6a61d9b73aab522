// Finds media URLs in a text by their extension.

export const IMAGE_EXTENSIONS = ['jpg', 'jpeg', 'png', 'gif', 'webp', 'svg', 'avif'] as const;
export const VIDEO_EXTENSIONS = ['mp4', 'webm', 'mov', 'qt', 'avi', 'mkv', 'flv'] as const;
export const AUDIO_EXTENSIONS = ['mp3', 'mpga', 'wav', 'ogg', 'oga', 'flac', 'm4a', 'aac', 'opus', 'weba'] as const;

/** For `test`: matches when a web URL anywhere in the text contains such an extension, at its end or before. */
export const IMAGE_URL_PATTERN = addressWith(IMAGE_EXTENSIONS);
export const VIDEO_URL_PATTERN = addressWith(VIDEO_EXTENSIONS);
export const AUDIO_URL_PATTERN = addressWith(AUDIO_EXTENSIONS);

/** For use in other patterns. */
export const MEDIA_EXTENSIONS = [...IMAGE_EXTENSIONS, ...VIDEO_EXTENSIONS, ...AUDIO_EXTENSIONS, 'xdc'].join('|');
// The second alternative consumes other URLs whole, so that a hostile text is scanned only once.
const MEDIA_OR_OTHER_URL = new RegExp(String.raw`https?:\/\/\S+\.(${MEDIA_EXTENSIONS})(?:\?\S*)?|https?:\/\/\S+`, 'gi');

export interface MediaUrl {
  readonly url: string;
  /** Its position in the text. */
  readonly index: number;
  /** In lower case, without the dot. */
  readonly extension: string;
}

/** All media URLs in a text, including their query. */
export const mediaUrlsIn = (text: string): MediaUrl[] =>
  [...text.matchAll(MEDIA_OR_OTHER_URL)].flatMap(({ 0: url, 1: extension, index }) =>
    extension ? { url, index, extension: extension.toLowerCase() } : [],
  );

/** A URL ends where the next one begins, so that the search stays linear in a text full of URLs. */
function addressWith(extensions: readonly string[]): RegExp {
  return new RegExp(String.raw`https?:\/\/(?:(?!https?:\/\/)\S)+\.(?:${extensions.join('|')})`, 'i');
}
