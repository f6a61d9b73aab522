'use no memo';

import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { useDrawableSrc } from '#src/core/media/use-opened-picture.ts';
import { useMediaWithFallback } from '../sources/use-media-with-fallback.ts';

/** A URL for image elements; null until the image has loaded. All components share one download. */
export function useDecryptedImage(image: EncryptedImageRef | undefined): string | null {
  const { url = '', key = '', nonce = '', hash } = image ?? {};
  const encryption = { algorithm: 'aes-gcm', key, nonce, ...(hash && { ox: hash }) };
  const { resolved } = useMediaWithFallback({ url, encryption });
  return useDrawableSrc(image && resolved.status === 'ready' ? resolved.src : undefined) ?? null;
}
