'use no memo';

import type { ContentImageRef } from '#src/chat/render/text/types.ts';
import { ContentImage } from './content-image.tsx';

const MAX_TILES = 4;

export interface ImageGalleryProps {
  readonly images: readonly ContentImageRef[];
  readonly onOpen: (index: number) => void;
}

/** Images that were sent together. */
export const ImageGallery = ({ images, onOpen }: ImageGalleryProps) => (
  <span className="my-1 grid max-w-96 grid-cols-2 gap-1 overflow-hidden rounded-lg">
    {images.slice(0, MAX_TILES).map((image, index) => (
      <ContentImage
        key={index}
        isTile
        image={image}
        overflow={index === MAX_TILES - 1 ? images.length - MAX_TILES : 0}
        onOpen={() => onOpen(index)}
      />
    ))}
  </span>
);
