'use no memo';

import { decode, isBlurhashValid } from 'blurhash';
import { useEffect, useRef, type CSSProperties } from 'react';

export interface BlurhashCanvasProps {
  readonly hash: string | undefined;
  /** Pixels along each side. The canvas is stretched to its place. */
  readonly resolution?: number;
  readonly punch?: number;
  readonly className?: string;
  readonly style?: CSSProperties;
}

export const isValidBlurhash = (hash: string | undefined): hash is string => !!hash && isBlurhashValid(hash).result;

/** The blurred colours of an image that is still loading. Renders nothing for an invalid hash. */
export function BlurhashCanvas({ hash, resolution = 32, punch = 1, className, style }: BlurhashCanvasProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const isValid = isValidBlurhash(hash);
  useEffect(() => {
    const context = canvas.current?.getContext('2d');
    if (!context || !hash) return;
    try {
      const pixels = new Uint8ClampedArray(decode(hash, resolution, resolution, punch));
      context.putImageData(new ImageData(pixels, resolution, resolution), 0, 0);
    } catch {
      // The place stays empty until the image has loaded.
    }
  }, [hash, resolution, punch]);
  if (!isValid) return null;
  return (
    <canvas
      ref={canvas}
      aria-hidden
      width={resolution}
      height={resolution}
      className={className}
      style={{ width: '100%', height: '100%', ...style }}
    />
  );
}
