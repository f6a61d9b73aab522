'use no memo';

import type { ComponentProps, Ref } from 'react';
import { isOwnFile } from '#src/core/media/use-opened-picture.ts';
import { mayBeAnimatedImage, useStillMedia } from '#src/shell/gestures/reduced-effects.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';

const CheckedImage = lazyPart('following', async () => (await import('./checked-image.tsx')).CheckedImage);
const FrozenImage = lazyPart('page', async () => (await import('./frozen-image.tsx')).FrozenImage);

/** A URL that fails at once, so that `onError` is called as for any other image. */
export const UNDRAWABLE = 'data:,';

export interface ImageProps extends Omit<ComponentProps<'img'>, 'ref'> {
  /** Whether `src` is an image that the app has made, or has checked already. */
  readonly isOpened?: boolean;
  /** Shows the image, however large it is. */
  readonly isWanted?: boolean | undefined;
  /** Called if the image is too large to be shown without asking. If undefined, the image fails instead. */
  readonly onTooLarge?: ((size: string) => void) | undefined;
}

export type ImageElementProps = ImageProps & { readonly ref?: Ref<HTMLImageElement> };

/** The app's image element. Animations stand still for readers who prefer that. */
export function StillAwareImage(props: ImageElementProps) {
  const isStill = useStillMedia() && mayBeAnimatedImage(props.src);
  if (!isStill) return <PlainImage {...props} />;
  return (
    <SeldomPart place={<PlainImage {...props} onLoad={undefined} className={cn(props.className, 'invisible')} />}>
      <FrozenImage key={props.src} {...props} />
    </SeldomPart>
  );
}

/** Checks images from other users before showing them. */
export function PlainImage({ isOpened, isWanted, onTooLarge, ...props }: ImageElementProps) {
  if (isOpened || !props.src || isOwnFile(props.src)) return <ImageElement {...props} />;
  // Without a URL, the alternative text would be visible until the image has loaded.
  const place = <ImageElement {...props} src={undefined} alt="" />;
  return (
    <SeldomPart place={place}>
      <CheckedImage {...props} {...{ isWanted, onTooLarge }} />
    </SeldomPart>
  );
}

export const ImageElement = ({ alt = '', ...props }: ComponentProps<'img'>) => (
  // Some browsers draw a bright frame around images without a URL.
  <img
    alt={alt}
    decoding="async"
    {...props}
    style={props.src ? props.style : { ...props.style, visibility: 'hidden' }}
  />
);
