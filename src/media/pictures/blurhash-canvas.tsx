'use no memo';

import { decode, isBlurhashValid } from 'blurhash';
import { useEffect, useRef, type CSSProperties } from 'react';

export interface BlurhashCanvasProps {
  readonly hash: string | undefined;
  /** Pixels along each side; the canvas is stretched. */
  readonly resolution?: number;
  readonly punch?: number;
  readonly className?: string;
  readonly style?: CSSProperties;
}

export const isValidBlurhash = (hash: string | undefined): hash is string => !!hash && isBlurhashValid(hash).result;

/** The blurred colours of a picture that is on its way; nothing for a text that describes none. */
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
      // The place stays empty until the picture comes.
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
