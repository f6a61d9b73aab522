'use no memo';

import { useEffect, useEffectEvent, useImperativeHandle, useRef, useState } from 'react';
import { isTooLargeToDraw } from '#src/core/media/opened-pictures.ts';
import { useOpenedPicture } from '#src/core/media/use-opened-picture.ts';
import { ImageElement, UNDRAWABLE, type ImageElementProps } from './still-aware-image.tsx';
import { whenNear } from './when-near.ts';

const AHEAD_PX = 400;

/** Loads and checks the image before it is shown. */
export function CheckedImage({ ref, src, isWanted, onTooLarge, ...props }: ImageElementProps) {
  const place = useRef<HTMLImageElement>(null);
  useImperativeHandle<HTMLImageElement | null, HTMLImageElement | null>(ref, () => place.current);
  const [isNear, setIsNear] = useState(props.loading !== 'lazy');
  useEffect(
    () => (isNear || !place.current ? undefined : whenNear(place.current, AHEAD_PX, () => setIsNear(true))),
    [isNear],
  );
  const picture = useOpenedPicture(isNear ? src : undefined);
  const isTooLarge = !!picture && !isWanted && isTooLargeToDraw(picture);
  const size = isTooLarge ? `${picture.width} × ${picture.height}` : '';
  const notify = useEffectEvent(() => onTooLarge?.(size));
  useEffect(() => {
    if (size) notify();
  }, [size]);
  if (!isNear || picture === null) return <ImageElement {...props} ref={place} alt="" />;
  if (isTooLarge && onTooLarge) return null;
  return <ImageElement {...props} ref={place} src={picture && !isTooLarge ? picture.src : UNDRAWABLE} />;
}
