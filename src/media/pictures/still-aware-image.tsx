'use no memo';

import type { ComponentProps, Ref } from 'react';
import { isOwnFile } from '#src/core/media/use-opened-picture.ts';
import { mayBeAnimatedImage, useStillMedia } from '#src/shell/gestures/reduced-effects.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';

const CheckedImage = lazyPart('following', async () => (await import('./checked-image.tsx')).CheckedImage);
const FrozenImage = lazyPart('page', async () => (await import('./frozen-image.tsx')).FrozenImage);

/** An address that fails at once, so that whoever draws the picture hears of it as of any other. */
export const UNDRAWABLE = 'data:,';

export interface ImageProps extends Omit<ComponentProps<'img'>, 'ref'> {
  /** `src` is a picture that this program has made or opened. */
  readonly isOpened?: boolean;
  /** Draws it, however large it is. */
  readonly isWanted?: boolean | undefined;
  /** It is too large to be drawn unasked. Without this it fails. */
  readonly onTooLarge?: ((size: string) => void) | undefined;
}

export type ImageElementProps = ImageProps & { readonly ref?: Ref<HTMLImageElement> };

/** The image element of the program: pictures stand still for readers who want that. */
export function StillAwareImage(props: ImageElementProps) {
  const isStill = useStillMedia() && mayBeAnimatedImage(props.src);
  if (!isStill) return <PlainImage {...props} />;
  return (
    <SeldomPart place={<PlainImage {...props} onLoad={undefined} className={cn(props.className, 'invisible')} />}>
      <FrozenImage key={props.src} {...props} />
    </SeldomPart>
  );
}

/** Someone else's picture is read before it is drawn. */
export function PlainImage({ isOpened, isWanted, onTooLarge, ...props }: ImageElementProps) {
  if (isOpened || !props.src || isOwnFile(props.src)) return <ImageElement {...props} />;
  // Without an address its text would stand there until the picture comes.
  const place = <ImageElement {...props} src={undefined} alt="" />;
  return (
    <SeldomPart place={place}>
      <CheckedImage {...props} {...{ isWanted, onTooLarge }} />
    </SeldomPart>
  );
}

export const ImageElement = ({ alt = '', ...props }: ComponentProps<'img'>) => (
  // Some browsers draw a bright frame where a picture has no address yet.
  <img
    alt={alt}
    decoding="async"
    {...props}
    style={props.src ? props.style : { ...props.style, visibility: 'hidden' }}
  />
);
