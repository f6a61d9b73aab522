import { openPicture } from '#src/core/media/open-picture.ts';
import { isTooLargeToDraw } from '#src/core/media/opened-pictures.ts';
import { loadPicture } from './load-picture.ts';

const SIDE_PX = 128;
const TIMEOUT_MS = 4_000;

/** Desktops don't show animated images as icons, so the first frame is used. `undefined` when it can't be loaded. */
export async function stillIcon(url: string): Promise<string | undefined> {
  if (!/^https:\/\/[^?#]*\.gif(?:[?#]|$)/i.test(url)) return url;
  const opened = await openPicture(url).catch(() => undefined);
  if (!opened) return undefined;
  try {
    if (isTooLargeToDraw(opened)) return undefined;
    const picture = await loadPicture('icon', opened.src, TIMEOUT_MS);
    const canvas = Object.assign(document.createElement('canvas'), { width: SIDE_PX, height: SIDE_PX });
    canvas.getContext('2d')?.drawImage(picture, 0, 0, SIDE_PX, SIDE_PX);
    return canvas.toDataURL('image/png');
  } catch {
    return undefined;
  } finally {
    opened.close();
  }
}
