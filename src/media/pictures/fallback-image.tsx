'use no memo';

import type { ReactNode } from 'react';
import { matchImetaUrl, type ImetaInfo } from '#src/core/profiles/imeta.ts';
import { useFallbackImageSource } from '#src/shell/ui/people/use-fallback-image-source.ts';
import { StillAwareImage, type ImageProps } from './still-aware-image.tsx';

export interface FallbackImageProps extends ImageProps {
  /** The image's description from its event. Ignored if it describes another image. */
  readonly imeta?: ImetaInfo | undefined;
  /** Shown while an encrypted image is loading, and if the image can't be loaded. */
  readonly fallback?: ReactNode;
}

/** An image that may be encrypted, or available at other URLs. */
export function FallbackImage({ src, imeta, fallback = null, alt, ...props }: FallbackImageProps) {
  const record = src ? matchImetaUrl(src, imeta) : undefined;
  const picture = useFallbackImageSource(src, record);
  if (picture.pending || !picture.src || picture.failed) return fallback;
  return (
    <StillAwareImage {...props} src={picture.src} alt={alt ?? record?.alt ?? ''} onError={() => picture.onError()} />
  );
}
