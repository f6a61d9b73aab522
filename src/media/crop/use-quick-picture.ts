import { useEffect, useState } from 'react';
import { previewOf } from '../prepare/preview-of.ts';
import type { Size } from './crop-geometry.ts';

/** The page waits for every picture that it shows for the first time, and longer for larger ones. */
const MAX_PIXELS = 2 ** 21;
/** Sharp on the stage of any screen. */
const COPY_SIDE_PX = 1_024;

/** What stands in for a picture while it is cropped: itself, or a smaller copy that holds up nothing. */
export function useQuickPicture(url: string, size: Size | undefined): string | undefined {
  const [copy, setCopy] = useState<string>();
  const isLarge = size !== undefined && size.width * size.height > MAX_PIXELS;
  useEffect(() => {
    if (!isLarge) return undefined;
    let isShown = true;
    let copyUrl = '';
    void drawCopy(url).then((drawn) => {
      if (isShown) setCopy(drawn ? (copyUrl = URL.createObjectURL(drawn)) : url);
    });
    return () => {
      isShown = false;
      URL.revokeObjectURL(copyUrl);
    };
  }, [url, isLarge]);
  return isLarge ? copy : size && url;
}

/** Nothing when the picture has to be shown as it is. */
async function drawCopy(url: string): Promise<Blob | undefined> {
  try {
    const picture = await (await fetch(url)).blob();
    // An animation goes on moving.
    return picture.type === 'image/gif' ? undefined : await previewOf(picture, COPY_SIDE_PX);
  } catch {
    return undefined;
  }
}
