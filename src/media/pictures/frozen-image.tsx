'use no memo';

import { useRef, useState, type SyntheticEvent } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { PlainImage, type ImageProps } from './still-aware-image.tsx';

const MAX_FROZEN_EDGE = 2_048;

/** The first frame, on a canvas that replaces the image once it has loaded. */
export function FrozenImage({ onLoad, ...props }: ImageProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [isFrozen, setIsFrozen] = useState(false);
  const freeze = (event: SyntheticEvent<HTMLImageElement>) => {
    if (canvas.current && drawFirstFrame(event.currentTarget, canvas.current)) setIsFrozen(true);
    onLoad?.(event);
  };
  const { alt, title, className, style } = props;
  return (
    <>
      <canvas
        ref={canvas}
        hidden={!isFrozen}
        role={alt ? 'img' : undefined}
        aria-label={alt}
        title={title}
        className={className}
        style={style}
      />
      {!isFrozen && <PlainImage {...props} className={cn(className, 'invisible')} onLoad={freeze} />}
    </>
  );
}

function drawFirstFrame(image: HTMLImageElement, canvas: HTMLCanvasElement): boolean {
  const { naturalWidth, naturalHeight, width, height } = image;
  const context = canvas.getContext('2d');
  if (naturalWidth === 0 || !context) return false;
  const ratio = Math.max(1, devicePixelRatio || 1);
  const shown = Math.max((width * ratio) / naturalWidth, (height * ratio) / naturalHeight) || 1;
  const scale = Math.min(1, MAX_FROZEN_EDGE / Math.max(naturalWidth, naturalHeight), shown);
  canvas.width = Math.max(1, Math.round(naturalWidth * scale));
  canvas.height = Math.max(1, Math.round(naturalHeight * scale));
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return true;
}
