'use no memo';

import { useState } from 'react';
import { useBlossomServers } from '#src/core/media/use-media-policy.ts';
import { useMediaSources } from '#src/core/media/use-source-fallback.ts';
import { pickEncryptionParams } from '#src/core/profiles/imeta.ts';
import { useMediaWithFallback, type MediaWithFallback } from '#src/media/sources/use-media-with-fallback.ts';
import { useIsVelkMediaUrl } from '#src/shell/ui/people/velk-media.ts';
import type { ContentImageRef } from '#src/chat/render/text/types.ts';

export interface ContentImageSource extends MediaWithFallback {
  /** The full image, even while a thumbnail is shown. */
  readonly original: ImageOriginal;
}

export interface ImageOriginal {
  readonly image: ContentImageRef;
  /** The URL that currently shows it, if any. */
  readonly shown: string | undefined;
  /** Alternative URLs. */
  readonly sources: readonly string[];
  readonly servers: readonly string[];
}

/** Uses the sender's thumbnail if there is one, otherwise the image itself. */
export function useContentImageSource(image: ContentImageRef): ContentImageSource {
  const { url, thumb } = image;
  const [brokenThumb, setBrokenThumb] = useState<string>();
  // These servers don't support thumbnails.
  const hasThumb = !useIsVelkMediaUrl(url) && thumb !== undefined && thumb !== brokenThumb;
  // The thumbnail is encrypted with the same key, but the hash is that of the full image.
  const encryption = hasThumb ? pickEncryptionParams(image) : image.encryption;
  const media = useMediaWithFallback(hasThumb ? { url: thumb, encryption } : image);
  if (hasThumb && media.failed) setBrokenThumb(thumb);

  const { sources } = useMediaSources(url, image.fallbacks);
  const servers = useBlossomServers();
  const { resolved } = media;
  const shown = !hasThumb && resolved.status === 'ready' ? resolved.src : undefined;
  return { ...media, failed: media.failed && !hasThumb, original: { image, shown, sources, servers } };
}
