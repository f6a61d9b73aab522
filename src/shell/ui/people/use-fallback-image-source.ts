'use no memo';

import { useEffect, useEffectEvent, useState } from 'react';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { useMediaSources, useSourceFallback } from '#src/core/media/use-source-fallback.ts';
import { isOnline } from '../../routes/online.ts';
import { useMediaSource } from './use-media-source.ts';
import { useIsVelkMediaUrl } from './velk-media.ts';

export interface FallbackImageOptions {
  readonly encryption?: AttachmentEncryption | undefined;
  /** Alternative URLs of the same image. */
  readonly fallbacks?: readonly string[] | undefined;
  readonly mime?: string | undefined;
}

export interface FallbackImageSource {
  readonly src: string | undefined;
  /** For the image element. */
  readonly onError: () => void;
  readonly failed: boolean;
  /** The image is still being decrypted or verified. */
  readonly pending: boolean;
  reset(): void;
}

/**
 * Finds a working source for an image: its URL, mirrors or media proxies. Images that failed while the device was
 * offline are loaded once it is back.
 */
export function useFallbackImageSource(
  url: string | undefined,
  { encryption, fallbacks, mime }: FallbackImageOptions = {},
): FallbackImageSource {
  const { sources } = useMediaSources(url, fallbacks);
  const encrypted = Boolean(encryption?.algorithm);
  const walk = useSourceFallback(encrypted ? sources.slice(0, 1) : sources, useIsVelkMediaUrl(url));
  const { src: address, hash, attempt } = walk;
  const [brokenSrc, setBrokenSrc] = useState<string>();
  const opened = useMediaSource(
    address ? { url: address, ...(encrypted ? { encryption, mime } : { hash }) } : undefined,
    { alternates: encrypted ? sources.slice(1) : [], retryKey: attempt },
  );
  const isUnusable = opened.status === 'error' || opened.status === 'oversized';
  // The server returned a different file or none.
  if (!encrypted && isUnusable && !walk.failed) walk.advance();

  const src = opened.status === 'ready' ? opened.src : undefined;
  const isBroken = encrypted && (isUnusable || (!!src && src === brokenSrc));
  const failed = encrypted ? !address || isBroken : walk.failed;
  const reset = () => {
    setBrokenSrc(undefined);
    walk.reset();
  };
  const tryAgain = useEffectEvent(reset);
  useEffect(() => {
    if (!failed || isOnline()) return undefined;
    const onBack = () => tryAgain();
    window.addEventListener('online', onBack);
    return () => window.removeEventListener('online', onBack);
  }, [failed]);
  return {
    src,
    onError: () => (encrypted ? setBrokenSrc(src) : walk.advance()),
    failed,
    pending: !!address && !walk.failed && opened.status === 'loading',
    reset,
  };
}
