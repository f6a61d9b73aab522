'use no memo';

import type { ReactNode } from 'react';
import { matchImetaUrl, type ImetaInfo } from '#src/core/profiles/imeta.ts';
import { useFallbackImageSource } from '#src/shell/ui/people/use-fallback-image-source.ts';
import { StillAwareImage, type ImageProps } from './still-aware-image.tsx';

export interface FallbackImageProps extends ImageProps {
  /** Further URLs of the same image. */
  readonly fallbacks?: readonly string[] | undefined;
  /** The image's description from its event. Ignored if it describes another image. */
  readonly imeta?: ImetaInfo | undefined;
  readonly fallback?: ReactNode;
  /** Shown while an encrypted image is loading. By default, `fallback` is shown. */
  readonly placeholder?: ReactNode;
}

/** An image that may be encrypted, or available at other URLs. */
export function FallbackImage({
  src,
  fallbacks,
  imeta,
  fallback = null,
  placeholder,
  alt,
  ...props
}: FallbackImageProps) {
  const record = src ? matchImetaUrl(src, imeta) : undefined;
  const picture = useFallbackImageSource(src, record ?? { fallbacks });
  if (picture.pending) return placeholder ?? fallback;
  if (!picture.src || picture.failed) return fallback;
  return (
    <StillAwareImage {...props} src={picture.src} alt={alt ?? record?.alt ?? ''} onError={() => picture.onError()} />
  );
}
