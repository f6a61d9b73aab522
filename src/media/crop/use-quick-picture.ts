import { useEffect, useState } from 'react';
import { smallerCopyOf } from '../prepare/preview-of.ts';
import type { Size } from './crop-geometry.ts';

/** Looks sharp on any screen. */
const COPY_SIDE_PX = 1_024;

export interface QuickPicture {
  readonly src: string;
  /** Of the original image. */
  readonly size: Size;
}

/**
 * Returns a smaller copy of the image, to show it while it is being cropped. A photo with 40 megapixels would block the
 * page for a tenth of a second, even if just its size were read.
 */
export function useQuickPicture(url: string): QuickPicture | 'failed' | undefined {
  const [shown, setShown] = useState<QuickPicture | 'failed'>();
  useEffect(() => {
    let isHere = true;
    let copyUrl = '';
    const show = async () => {
      const file = await (await fetch(url)).blob();
      // A copy would lose the animation.
      const copy = file.type === 'image/gif' ? undefined : await smallerCopyOf(file, COPY_SIDE_PX);
      const size = copy ?? (await sizeOf(url));
      if (!isHere) return;
      if (copy) copyUrl = URL.createObjectURL(copy.picture);
      setShown({ src: copyUrl || url, size });
    };
    show().catch(() => isHere && setShown('failed'));
    return () => {
      isHere = false;
      URL.revokeObjectURL(copyUrl);
    };
  }, [url]);
  return shown;
}

function sizeOf(url: string): Promise<Size> {
  return new Promise((resolve, reject) => {
    const image = new Image();
    image.onload = () => {
      const { naturalHeight: height, naturalWidth: width } = image;
      if (width > 0 && height > 0) resolve({ width, height });
      else reject(new Error('The picture has no size'));
    };
    image.onerror = () => reject(new Error('This is no picture'));
    image.src = url;
  });
}
