'use no memo';

import { useEffect, useRef, useState, type SyntheticEvent } from 'react';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { canDownscale, COPY_OF } from './downscale-cache.ts';
import { StillAwareImage, type ImageProps } from './still-aware-image.tsx';
import { useDownscaledImage } from './use-downscaled-image.ts';
import { whenNear } from './when-near.ts';

const AnimatedImageCanvas = lazyPart(
  'page',
  async () => (await import('./animated-image-canvas.tsx')).AnimatedImageCanvas,
);

const AHEAD_PX = 400;
/** For places without a size. */
const USUAL_EDGE = 64;

export interface DownscaledImageProps extends ImageProps {
  /** The image's own URL, if `src` is a different one or still undefined. */
  readonly [COPY_OF]?: string | undefined;
}

/** An image that is small on the page, loaded as a copy of that size. Its place stays reserved until then. */
export function DownscaledImage({ src, [COPY_OF]: address = src, ...props }: DownscaledImageProps) {
  const { className, style, loading, alt, title } = props;
  const place = useRef<HTMLElement>(null);
  const [edge, setEdge] = useState(0);
  const { src: shownSrc, animation, pending } = useDownscaledImage(src, edge, address);
  useEffect(() => {
    const element = place.current;
    if (edge > 0 || !element) return undefined;
    const measure = () => setEdge(Math.max(element.offsetWidth, element.offsetHeight) || USUAL_EDGE);
    if (loading === 'lazy') return whenNear(element, AHEAD_PX, measure);
    // The next frame needs the layout anyway. Measuring earlier would calculate it twice on a page with many avatars.
    const frame = requestAnimationFrame(measure);
    return () => cancelAnimationFrame(frame);
  }, [edge, loading]);

  const emptyPlace = (
    <span ref={place} aria-hidden className={className} style={{ display: 'inline-block', ...style }} />
  );
  if (pending) return emptyPlace;
  if (animation) {
    // Calls `onLoad`, as for any other image.
    const notifyLoaded = (canvas: HTMLElement) =>
      props.onLoad?.({ currentTarget: canvas } as SyntheticEvent<HTMLImageElement>);
    return (
      <SeldomPart place={emptyPlace}>
        <AnimatedImageCanvas animation={animation} onShown={notifyLoaded} {...{ alt, title, className, style }} />
      </SeldomPart>
    );
  }
  const measured = (image: HTMLImageElement | null) => void (place.current = image);
  return (
    <StillAwareImage
      {...props}
      ref={measured}
      src={shownSrc}
      // At this point, `shownSrc` is a copy or the first look, which was made from one.
      isOpened={canDownscale()}
      {...{ [COPY_OF]: address }}
    />
  );
}

/** For `DrawImageContext`, so that avatars are small copies too. */
export const drawDownscaledImage = (props: DownscaledImageProps) => <DownscaledImage {...props} />;
