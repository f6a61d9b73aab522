'use no memo';

import { useState } from 'react';
import { cachedAttachmentUrl, openEncryptedAttachment } from '#src/core/media/attachment-urls.ts';
import { checkedMediaObjectUrl } from '#src/core/media/media-cache.ts';
import { promisedHash } from '#src/core/media/media-urls.ts';
import { useBlossomServers } from '#src/core/media/use-media-policy.ts';
import { useMediaSources } from '#src/core/media/use-source-fallback.ts';
import { pickEncryptionParams } from '#src/core/profiles/imeta.ts';
import { useMediaWithFallback, type MediaWithFallback } from '#src/media/sources/use-media-with-fallback.ts';
import { useIsVelkMediaUrl } from '#src/shell/ui/people/velk-media.ts';
import type { ContentImageRef } from '#src/chat/render/text/types.ts';

export interface ContentImageSource extends MediaWithFallback {
  /** The full picture, also while a small one is shown; nothing while there is none. */
  readonly getSrc: () => Promise<string | undefined>;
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
  const getSrc = async () => {
    if (!hasThumb) return resolved.status === 'ready' ? resolved.src : undefined;
    return openFullImage(image, sources, servers);
  };
  return { ...media, failed: media.failed && !hasThumb, getSrc };
}

async function openFullImage(
  { url, encryption, mime }: ContentImageRef,
  [first, ...alternates]: readonly string[],
  servers: readonly string[],
): Promise<string | undefined> {
  const opened = cachedAttachmentUrl(url, encryption);
  if (opened || first === undefined) return opened;
  if (!encryption?.algorithm) {
    const hash = promisedHash(first, servers);
    return hash ? checkedMediaObjectUrl(first, hash) : first;
  }
  return openEncryptedAttachment(first, encryption, mime, { alternates });
}
