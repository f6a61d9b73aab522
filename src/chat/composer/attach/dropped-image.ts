// A picture that was dragged here from another web page. Browsers often hand over only its address.
import { mimeExtension } from '#src/core/media/file-types.ts';
import { policyMediaUrl, type MediaPolicy } from '#src/core/media/media-policy.ts';
import type { LaterFile } from './types.ts';

const TIMEOUT_MS = 60_000;

/** Nothing when a link or something else was dragged. */
export function droppedImageUrl(data: Pick<DataTransfer, 'getData'>): string | undefined {
  const lines = data.getData('text/uri-list').split(/\r?\n/);
  const url = lines.map((line) => line.trim()).find((line) => line && !line.startsWith('#'));
  if (!url || !/^(?:https?|blob|data):/i.test(url)) return undefined;
  // The page only reads it: nothing in it is loaded or run.
  const images = new DOMParser().parseFromString(data.getData('text/html'), 'text/html').querySelectorAll('img');
  return [...images].some((image) => image.getAttribute('src') === url) ? url : undefined;
}

/** Fetched as every other picture: through the person's proxy, and never out of their own network. */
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
