import { useState, type ReactNode } from 'react';
import { faviconUrl } from '#src/core/media/favicon-url.ts';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';

interface FaviconIconProps {
  /** Of a page of the site. */
  readonly url: string;
  /** For sites without one. */
  readonly fallback?: ReactNode;
}

/** The icon of a site. It comes from a service of ours, so that the site does not learn who sees its links. */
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
