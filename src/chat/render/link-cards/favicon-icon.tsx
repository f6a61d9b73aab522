import { useState, type ReactNode } from 'react';
import { faviconUrl } from '#src/core/media/favicon-url.ts';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';

interface FaviconIconProps {
  /** The URL of any page of the site. */
  readonly url: string;
  /** Shown if the site has no icon. */
  readonly fallback?: ReactNode;
}

/** The icon of a site. It is loaded from our own service, so that the site doesn't learn who sees links to it. */
export function FaviconIcon({ url, fallback = null }: FaviconIconProps) {
  const src = faviconUrl(url);
  const [failed, setFailed] = useState<string>();
  if (!src || failed === src) return fallback;
  return (
    <PlainImage
      src={src}
      alt=""
      width={16}
      height={16}
      loading="lazy"
      referrerPolicy="no-referrer"
      className="size-4 flex-none rounded-xs"
      onError={() => setFailed(src)}
    />
  );
}
