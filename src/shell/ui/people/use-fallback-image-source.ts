import { useState } from 'react';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { useMediaSources, useSourceFallback } from '#src/core/media/use-source-fallback.ts';
import { useMediaSource } from './use-media-source.ts';

export interface FallbackImageOptions {
  readonly encryption?: AttachmentEncryption | undefined;
  /** Further addresses of the same picture. */
  readonly fallbacks?: readonly string[] | undefined;
  readonly mime?: string | undefined;
}

export interface FallbackImageSource {
  readonly src: string | undefined;
  /** For the image element: the address doesn't load. */
  onError(): void;
  readonly failed: boolean;
  /** An encrypted picture is on its way. */
  readonly pending: boolean;
  reset(): void;
}

/** The picture behind an address, wherever it still is: the address, its mirrors, the media proxies. */
export function useFallbackImageSource(
  url: string | undefined,
  { encryption, fallbacks, mime }: FallbackImageOptions = {},
): FallbackImageSource {
  const { sources } = useMediaSources(url, fallbacks);
  const encrypted = Boolean(encryption?.algorithm);
  const walk = useSourceFallback(encrypted ? [] : sources);

  const [first, ...alternates] = sources;
  const [retryKey, setRetryKey] = useState(0);
  const [brokenSrc, setBrokenSrc] = useState<string>();
  const opened = useMediaSource(encrypted && first ? { url: first, encryption, mime } : undefined, {
    alternates,
    retryKey,
  });

  if (!encrypted) {
    return { src: walk.src, onError: walk.advance, failed: walk.failed, pending: false, reset: walk.reset };
  }
  const src = opened.status === 'ready' ? opened.src : undefined;
  return {
    src,
    onError: () => setBrokenSrc(src),
    failed: !first || opened.status === 'error' || opened.status === 'oversized' || (!!src && src === brokenSrc),
    pending: !!first && opened.status === 'loading',
    reset: () => {
      setBrokenSrc(undefined);
      setRetryKey((current) => current + 1);
    },
  };
}
