// Handles images dragged from other web pages, for which browsers often provide only a URL.
import { mimeExtension } from '#src/core/media/file-types.ts';
import { policyMediaUrl, type MediaPolicy } from '#src/core/media/media-policy.ts';
import type { LaterFile } from './types.ts';

const TIMEOUT_MS = 60_000;

/** `undefined` if something other than an image was dragged, such as a link. */
export function droppedImageUrl(data: Pick<DataTransfer, 'getData'>): string | undefined {
  const lines = data.getData('text/uri-list').split(/\r?\n/);
  const url = lines.map((line) => line.trim()).find((line) => line && !line.startsWith('#'));
  if (!url || !/^(?:https?|blob|data):/i.test(url)) return undefined;
  // Parsing the HTML this way neither loads nor runs anything in it.
  const images = new DOMParser().parseFromString(data.getData('text/html'), 'text/html').querySelectorAll('img');
  return [...images].some((image) => image.getAttribute('src') === url) ? url : undefined;
}

/** Fetched by the same rules as all images: through the user's proxy, and never from a private network. */
export const droppedImageFile = (url: string, policy: MediaPolicy): LaterFile => ({
  name: 'image',
  type: 'image/*',
  async load() {
    const address = policyMediaUrl(url, policy);
    if (!address) throw new Error('The picture lies in a private network');
    const response = await fetch(address, {
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    if (!response.ok) throw new Error(`Image fetch failed: ${response.status}`);
    const picture = await response.blob();
    if (!picture.type.startsWith('image/')) throw new Error('Dropped item is not an image');
    return new File([picture], `image${mimeExtension(picture.type)}`, { type: picture.type });
  },
});
