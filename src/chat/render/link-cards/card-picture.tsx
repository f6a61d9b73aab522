import { useState } from 'react';
import { DEFAULT_MEDIA_PROXY, proxyMediaUrl } from '#src/core/media/media-proxies.ts';
import { PlainImage, type ImageProps } from '#src/media/pictures/still-aware-image.tsx';

/**
 * An image of a page that the preview service has described. Most sites don't allow other pages to load their images,
 * so they are then loaded through this deployment's proxy, which learns nothing that the service doesn't know already.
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
