'use no memo';

import type { ComponentProps, Ref } from 'react';
import { mayBeAnimatedImage, useStillMedia } from '#src/shell/gestures/reduced-effects.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';

const FrozenImage = lazyPart('page', async () => (await import('./frozen-image.tsx')).FrozenImage);

export type ImageProps = Omit<ComponentProps<'img'>, 'ref'>;

/** The image element of the program: pictures stand still for readers who want that. */
export function StillAwareImage(props: ImageProps & { readonly ref?: Ref<HTMLImageElement> }) {
  const isStill = useStillMedia() && mayBeAnimatedImage(props.src);
  if (!isStill) return <PlainImage {...props} />;
  return (
    <SeldomPart place={<PlainImage {...props} onLoad={undefined} className={cn(props.className, 'invisible')} />}>
      <FrozenImage key={props.src} {...props} />
    </SeldomPart>
  );
}

export const PlainImage = ({ alt = '', ...props }: ComponentProps<'img'>) => (
  <img alt={alt} decoding="async" referrerPolicy="no-referrer" {...props} />
);
