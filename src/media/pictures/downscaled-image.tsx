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
/** For a place that has no size of its own yet. */
const USUAL_EDGE = 64;

export interface DownscaledImageProps extends ImageProps {
  /** The picture's own address, when `src` is another one, or still missing. */
  readonly [COPY_OF]?: string | undefined;
}

/** A picture that is small on the page, loaded as a copy of that size. It keeps its place until then. */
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
    // With the frame, which needs the layout anyway: a page full of faces would be laid out once more before it.
    const frame = requestAnimationFrame(measure);
    return () => cancelAnimationFrame(frame);
  }, [edge, loading]);

  const emptyPlace = (
    <span ref={place} aria-hidden className={className} style={{ display: 'inline-block', ...style }} />
  );
  if (pending) return emptyPlace;
  if (animation) {
    // Whoever waits for the picture to load learns that it is there.
    const tell = (canvas: HTMLElement) => props.onLoad?.({ currentTarget: canvas } as SyntheticEvent<HTMLImageElement>);
    return (
      <SeldomPart place={emptyPlace}>
        <AnimatedImageCanvas animation={animation} onShown={tell} {...{ alt, title, className, style }} />
      </SeldomPart>
    );
  }
  const measured = (image: HTMLImageElement | null) => void (place.current = image);
  return (
    <StillAwareImage
      {...props}
      ref={measured}
      src={shownSrc}
      // What has no copy yet is the first look of the page, which was drawn from one.
      isOpened={canDownscale()}
      {...{ [COPY_OF]: address }}
    />
  );
}

/** For `DrawImageContext`, so that avatars are small copies as well. */
export const drawDownscaledImage = (props: DownscaledImageProps) => <DownscaledImage {...props} />;
