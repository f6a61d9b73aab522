'use no memo';

import { useState } from 'react';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { LARGE_ATTACHMENT_BYTES } from '#src/core/media/attachment-download.ts';
import { cachedAttachmentUrl } from '#src/core/media/attachment-urls.ts';
import { DEFAULT_MEDIA_PROXY, proxyMediaUrl } from '#src/core/media/media-proxies.ts';
import { useMediaSources, useSourceFallback } from '#src/core/media/use-source-fallback.ts';
import { useMediaSource, type MediaState } from '#src/shell/ui/people/use-media-source.ts';
import type { ImageProps } from '../pictures/still-aware-image.tsx';
import { useIsVelkMediaUrl } from '#src/shell/ui/people/velk-media.ts';

export interface MediaItem {
  readonly url: string;
  readonly fallbacks?: readonly string[] | undefined;
  readonly encryption?: AttachmentEncryption | undefined;
  readonly mime?: string | undefined;
}

export interface MediaFallbackState {
  readonly url: string;
  readonly onRetry: () => void;
  /** Size in bytes of an encrypted file that needs the reader's consent. */
  readonly oversized?: number | undefined;
  /** Width and height of an image that needs the reader's consent. */
  readonly dimensions?: string | undefined;
  /** Given if the reader's consent is needed. */
  readonly onOpenAnyway?: (() => void) | undefined;
}

export interface MediaWithFallback {
  readonly resolved: MediaState;
  /** For the media element: the current URL doesn't load. */
  readonly onError: () => void;
  /** Props for an image element. */
  readonly drawing: Pick<ImageProps, 'isWanted' | 'onTooLarge'>;
  readonly failed: boolean;
  readonly reset: () => void;
  /** Props for `MediaFallback`. */
  readonly fallbackProps: MediaFallbackState;
}

/** Loads a media file from any of its URLs, and decrypts it if necessary. */
export function useMediaWithFallback({ url, fallbacks, encryption, mime }: MediaItem): MediaWithFallback {
  const isEncrypted = Boolean(encryption?.algorithm);
  // Servers that need the reader's own signature are never asked through a proxy.
  const bypass = useIsVelkMediaUrl(url) && !isEncrypted;
  const { sources } = useMediaSources(url, fallbacks, { bypass });
  const [retriedUrl, setRetriedUrl] = useState<string>();
  // Some servers don't let websites read their images. After a retry, these load through the proxy of this deployment.
  const proxied = retriedUrl === url && !bypass ? sources.map((each) => proxyMediaUrl(each, DEFAULT_MEDIA_PROXY)) : [];
  const walk = useSourceFallback(isEncrypted ? sources.slice(0, 1) : [...new Set([...sources, ...proxied])], bypass);
  const [consentedUrl, setConsentedUrl] = useState<string>();
  const [large, setLarge] = useState<{ readonly url: string; readonly dimensions: string }>();

  // Files that this device has decrypted are cached under the item's own URL.
  const source = isEncrypted && cachedAttachmentUrl(url, encryption) ? url : walk.src;
  const resolved = useMediaSource(
    source ? { url: source, mime, ...(isEncrypted ? { encryption } : { hash: walk.hash }) } : undefined,
    {
      ...(consentedUrl === url && { maxBytes: LARGE_ATTACHMENT_BYTES }),
      alternates: isEncrypted ? sources.slice(1) : [],
      retryKey: walk.attempt,
    },
  );
  // The server has sent a different file, or none.
  if (!isEncrypted && resolved.status === 'error' && !walk.failed) walk.advance();
  const oversized = resolved.status === 'oversized' ? resolved.byteSize : undefined;
  const isWanted = consentedUrl === url;
  const dimensions = large?.url === url && !isWanted ? large.dimensions : undefined;
  const reset = () => {
    setConsentedUrl(undefined);
    setRetriedUrl(url);
    walk.reset();
  };
  return {
    resolved,
    onError: walk.advance,
    drawing: { isWanted, onTooLarge: (size) => setLarge({ url, dimensions: size }) },
    // There is no source if the URL points into a private network.
    failed: !source || walk.failed || resolved.status === 'error' || (oversized ?? dimensions) !== undefined,
    reset,
    fallbackProps: {
      url,
      onRetry: reset,
      oversized,
      dimensions,
      onOpenAnyway: () => setConsentedUrl(url),
    },
  };
}
