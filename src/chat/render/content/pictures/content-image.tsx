'use no memo';

import { useState, type SyntheticEvent } from 'react';
import { prefetchMediaToCache } from '#src/core/media/media-cache.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { getEmbedSize, rememberEmbedSize } from '#src/media/pictures/picture-sizes.ts';
import { StillAwareImage } from '#src/media/pictures/still-aware-image.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import type { ContentImageRef } from '#src/chat/render/text/types.ts';
import { DEFAULT_IMAGE_BOX, imageBoxFor } from '#src/media/pictures/image-box.ts';
import { useContentImageSource } from './use-content-image-source.ts';
import { OPEN_IMAGE, useImageActions } from './use-image-actions.ts';

const BlurhashCanvas = lazyPart(
  'page',
  async () => (await import('#src/media/pictures/blurhash-canvas.tsx')).BlurhashCanvas,
);
const SpoilerCover = lazyPart('page', async () => (await import('#src/media/pictures/spoiler-cover.tsx')).SpoilerCover);
const MediaFallback = lazyPart(
  'page',
  async () => (await import('#src/media/sources/media-fallback.tsx')).MediaFallback,
);

export interface ContentImageProps {
  readonly image: ContentImageRef;
  readonly onOpen: () => void;
  /** What pressing the image does, if not opening it. */
  readonly onActivate?: (() => void) | undefined;
  /** The image is one of several and fills a square. */
  readonly isTile?: boolean;
  /** The number of further images that this tile represents. */
  readonly overflow?: number;
}

/** An image in a message. Its space is reserved before it loads. */
export function ContentImage({ image, onOpen, onActivate, isTile = false, overflow = 0 }: ContentImageProps) {
  const { formatMessage } = useAppIntl();
  const { url, alt, spoiler, dim, blurhash } = image;
  const { resolved, failed, onError, drawing, fallbackProps, original } = useContentImageSource(image);
  const press = useImageActions(original, onOpen, onActivate);
  const [isLoaded, setIsLoaded] = useState(false);
  const [isRevealed, setIsRevealed] = useState(false);
  const [knownSize, setKnownSize] = useState(() => getEmbedSize(url));
  const knownBox = imageBoxFor(dim) ?? imageBoxFor(knownSize);
  const box = {
    className: cn('relative block max-w-full overflow-hidden bg-muted', isTile ? 'aspect-square' : 'my-1 rounded-lg'),
    style: isTile ? undefined : (knownBox ?? DEFAULT_IMAGE_BOX),
  };
  if (failed) {
    return (
      <SeldomPart place={<span {...box} />}>
        <MediaFallback kind="image" {...fallbackProps} compact={isTile} className={isTile ? 'aspect-square' : ''} />
      </SeldomPart>
    );
  }

  const isHidden = !!spoiler && !isRevealed;
  const name = (!isHidden && alt) || formatMessage(OPEN_IMAGE);
  const src = resolved.status === 'ready' ? resolved.src : undefined;
  const onLoad = ({ currentTarget: { naturalWidth, naturalHeight } }: SyntheticEvent<HTMLImageElement>) => {
    setIsLoaded(true);
    if (src) prefetchMediaToCache(src);
    if (isTile) return;
    rememberEmbedSize(url, naturalWidth, naturalHeight);
    if (!knownBox) setKnownSize(getEmbedSize(url));
  };
  return (
    <span {...box}>
      <button
        type="button"
        aria-label={overflow > 0 ? `${name} +${overflow}` : name}
        tabIndex={isHidden ? -1 : undefined}
        className="absolute inset-0 -outline-offset-2"
        {...(!isHidden && press)}
      >
        {!isLoaded && blurhash && (
          <SeldomPart>
            <BlurhashCanvas hash={blurhash} className="absolute inset-0" />
          </SeldomPart>
        )}
        {src && (
          <StillAwareImage
            src={src}
            {...drawing}
            alt={isHidden ? '' : (alt ?? '')}
            title={isHidden ? undefined : alt}
            aria-hidden={isHidden || undefined}
            loading="lazy"
            draggable={false}
            className={cn(
              'absolute inset-0 size-full',
              isTile || knownBox ? 'object-cover' : 'object-contain object-left',
            )}
            onLoad={onLoad}
            onError={onError}
          />
        )}
        {overflow > 0 && (
          <span className="num absolute inset-0 grid place-items-center bg-black/60 text-xl font-semibold text-white">
            +{overflow}
          </span>
        )}
      </button>
      {isHidden && (
        <SeldomPart place={<span className="absolute inset-0 z-1 bg-black/40 backdrop-blur-2xl" />}>
          <SpoilerCover compact={isTile} onReveal={() => setIsRevealed(true)} />
        </SeldomPart>
      )}
    </span>
  );
}
