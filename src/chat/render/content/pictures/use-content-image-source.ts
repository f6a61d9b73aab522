'use no memo';

import { useState } from 'react';
import { useBlossomServers } from '#src/core/media/use-media-policy.ts';
import { useMediaSources } from '#src/core/media/use-source-fallback.ts';
import { pickEncryptionParams } from '#src/core/profiles/imeta.ts';
import { useMediaWithFallback, type MediaWithFallback } from '#src/media/sources/use-media-with-fallback.ts';
import { useIsVelkMediaUrl } from '#src/shell/ui/people/velk-media.ts';
import type { ContentImageRef } from '#src/chat/render/text/types.ts';

export interface ContentImageSource extends MediaWithFallback {
  /** The full picture, also while a small one is shown. */
  readonly original: ImageOriginal;
}

export interface ImageOriginal {
  readonly image: ContentImageRef;
  /** The address that shows it now. */
  readonly shown: string | undefined;
  /** Where else it may lie. */
  readonly sources: readonly string[];
  readonly servers: readonly string[];
}

/** The small picture that the sender has added, else the picture itself. */
export function useContentImageSource(image: ContentImageRef): ContentImageSource {
  const { url, thumb } = image;
  const [brokenThumb, setBrokenThumb] = useState<string>();
  // Those servers know no small pictures.
  const hasThumb = !useIsVelkMediaUrl(url) && thumb !== undefined && thumb !== brokenThumb;
  // It is encrypted as the picture is, but the hash is that of the picture.
  const encryption = hasThumb ? pickEncryptionParams(image) : image.encryption;
  const media = useMediaWithFallback(hasThumb ? { url: thumb, encryption } : image);
  if (hasThumb && media.failed) setBrokenThumb(thumb);

  const { sources } = useMediaSources(url, image.fallbacks);
  const servers = useBlossomServers();
  const { resolved } = media;
  const shown = !hasThumb && resolved.status === 'ready' ? resolved.src : undefined;
  return { ...media, failed: media.failed && !hasThumb, original: { image, shown, sources, servers } };
}
