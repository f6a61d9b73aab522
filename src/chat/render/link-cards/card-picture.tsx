import { useState } from 'react';
import { DEFAULT_MEDIA_PROXY, proxyMediaUrl } from '#src/core/media/media-proxies.ts';
import { PlainImage, type ImageProps } from '#src/media/pictures/still-aware-image.tsx';

/**
 * A picture of a page that the preview service has described. Most sites let no other page read theirs; these come through
 * the proxy of this deployment, which learns nothing that the service did not tell.
 */
export function CardPicture({ src = '', onError, ...props }: ImageProps) {
  const [unreadable, setUnreadable] = useState<string>();
  const proxied = proxyMediaUrl(src, DEFAULT_MEDIA_PROXY);
  const isProxied = unreadable === src;
  return (
    <PlainImage
      {...props}
      src={isProxied ? proxied : src}
      onError={(event) => (isProxied || proxied === src ? onError?.(event) : setUnreadable(src))}
    />
  );
}
