import { useSyncExternalStore } from 'react';
import { useStillMediaPreference } from '#src/shell/gestures/reduced-effects.ts';
import type { DecodedAnimation } from './decoded-animation.ts';
import { UNDRAWABLE } from './still-aware-image.tsx';
import {
  canDownscale,
  holdCopy,
  peekCopy,
  peekLastShown,
  type CopyRequest,
  type CopyState,
} from './downscale-cache.ts';

/** Only a few sizes, so that many places share a copy. */
const SIZES = [64, 128, 256, 512] as const;

export interface DownscaledImage {
  readonly src: string | undefined;
  /** Shown instead of `src`. */
  readonly animation?: DecodedAnimation;
  /** Nothing can be shown yet. */
  readonly pending: boolean;
}

/**
 * What to show for an image whose longer side takes `edge` CSS pixels; 0 means unknown. `address`: the image's own URL,
 * if `url` is a different one or still undefined.
 */
export function useDownscaledImage(url: string | undefined, edge: number, address = url): DownscaledImage {
  const still = useStillMediaPreference();
  const size = copySizeFor(edge);
  const isWanted = !!url && edge > 0 && canDownscale();
  const request: CopyRequest = { url: url ?? '', size, still };
  const copy = useSyncExternalStore<CopyState>(
    (onReady) => (isWanted ? holdCopy(request, onReady) : () => {}),
    () => (isWanted ? peekCopy(request) : undefined),
    () => undefined,
  );
  if (!address || (url && !canDownscale())) return { src: url, pending: false };
  if (!url || edge === 0 || copy === null) {
    const lastShown = peekLastShown(address);
    return { src: lastShown, pending: lastShown === undefined };
  }
  if (!copy) return { src: UNDRAWABLE, pending: false };
  return 'src' in copy ? { src: copy.src, pending: false } : { src: url, animation: copy, pending: false };
}

function copySizeFor(edge: number, pixelRatio = globalThis.devicePixelRatio || 1): number {
  const pixels = Math.ceil(edge * Math.max(1, pixelRatio));
  return SIZES.find((size) => size >= pixels) ?? 512;
}
