'use no memo';

import { decode, isBlurhashValid } from 'blurhash';
import { useEffect, useRef } from 'react';

/** Pixels along each side. The canvas is stretched to its place. */
const RESOLUTION = 32;

export interface BlurhashCanvasProps {
  readonly hash: string | undefined;
  readonly className?: string;
}

export const isValidBlurhash = (hash: string | undefined): hash is string => !!hash && isBlurhashValid(hash).result;

/** The blurred colours of an image that is still loading. Renders nothing for an invalid hash. */
export function BlurhashCanvas({ hash, className }: BlurhashCanvasProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const isValid = isValidBlurhash(hash);
  useEffect(() => {
    const context = canvas.current?.getContext('2d');
    if (!context || !hash) return;
    try {
      const pixels = new Uint8ClampedArray(decode(hash, RESOLUTION, RESOLUTION));
      context.putImageData(new ImageData(pixels, RESOLUTION, RESOLUTION), 0, 0);
    } catch {
      // The place stays empty until the image has loaded.
    }
  }, [hash]);
  if (!isValid) return null;
  return (
    <canvas
      ref={canvas}
      aria-hidden
      width={RESOLUTION}
      height={RESOLUTION}
      className={className}
      style={{ width: '100%', height: '100%' }}
    />
  );
}
