'use no memo';

import { useState, type ReactNode, type SyntheticEvent } from 'react';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { useFallbackImageSource } from '#src/shell/ui/people/use-fallback-image-source.ts';
import { DownscaledImage } from './downscaled-image.tsx';

const PIXEL_ART_EDGE = 16;

export interface CustomEmojiImageProps {
  /** Its shortcode, without the colons. */
  readonly name: string;
  readonly url: string;
  readonly className?: string | undefined;
  /** Shown if the image can't be. */
  readonly fallback?: ReactNode;
}

export function CustomEmojiImage({ name, url, className, fallback = null }: CustomEmojiImageProps) {
  const { src, onError, failed, pending } = useFallbackImageSource(url);
  const [isPixelArt, setIsPixelArt] = useState(false);
  if (failed || (!src && !pending) || isPrivateHost(url)) return fallback;
  const keepPixels = ({ currentTarget: { naturalWidth, naturalHeight } }: SyntheticEvent<HTMLImageElement>) =>
    setIsPixelArt(naturalWidth > 0 && Math.max(naturalWidth, naturalHeight) <= PIXEL_ART_EDGE);
  return (
    <DownscaledImage
      key={url}
      src={src}
      data-copy-of={url}
      alt={`:${name}:`}
      title={`:${name}:`}
      loading="lazy"
      draggable={false}
      className={cn(
        className ?? 'inline-block size-[1.2em] object-contain align-[-0.25em]',
        isPixelArt && '[image-rendering:pixelated]',
      )}
      onLoad={keepPixels}
      onError={onError}
    />
  );
}
