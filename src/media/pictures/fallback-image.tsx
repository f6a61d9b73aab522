'use no memo';

import type { ReactNode } from 'react';
import { matchImetaUrl, type ImetaInfo } from '#src/core/profiles/imeta.ts';
import { useFallbackImageSource } from '#src/shell/ui/people/use-fallback-image-source.ts';
import { StillAwareImage, type ImageProps } from './still-aware-image.tsx';

export interface FallbackImageProps extends ImageProps {
  /** Further addresses of the same picture. */
  readonly fallbacks?: readonly string[] | undefined;
  /** What its event says about the picture; used only when it describes this one. */
  readonly imeta?: ImetaInfo | undefined;
  readonly fallback?: ReactNode;
  /** While an encrypted picture is on its way; the fallback when it is missing. */
  readonly placeholder?: ReactNode;
}

/** A picture that may be encrypted, or lie elsewhere than its address says. */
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
