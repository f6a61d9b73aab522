import { useState } from 'react';
import { Spinner } from '#src/shell/ui/spinner.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { BlurhashCanvas, isValidBlurhash } from '../pictures/blurhash-canvas.tsx';
import { StillAwareImage } from '../pictures/still-aware-image.tsx';
import { MediaFallback } from '../sources/media-fallback.tsx';
import { useMediaWithFallback } from '../sources/use-media-with-fallback.ts';
import type { LightboxItem } from './types.ts';

/** One picture, as large as the screen lets it be. */
export function LightboxImage({ item }: { readonly item: LightboxItem }) {
  const { resolved, failed, onError, fallbackProps } = useMediaWithFallback(item);
  const [loadedSrc, setLoadedSrc] = useState<string>();
  if (failed) return <MediaFallback kind="image" {...fallbackProps} />;
  const src = resolved.status === 'ready' ? resolved.src : undefined;
  const isLoaded = src !== undefined && src === loadedSrc;
  return (
    <>
      {!isLoaded && <Waiting hash={item.blurhash} />}
      {src && (
        <StillAwareImage
          src={src}
          alt={item.alt ?? ''}
          draggable={false}
          className={cn(
            'max-h-full max-w-full object-contain transition-opacity duration-300 select-none',
            !isLoaded && 'opacity-0',
          )}
          onLoad={() => setLoadedSrc(src)}
          onError={onError}
          // A click beside the picture closes the viewer.
          onClick={(event) => event.stopPropagation()}
        />
      )}
    </>
  );
}

const Waiting = ({ hash }: { readonly hash: string | undefined }) => (
  <span aria-hidden className="absolute inset-0 grid place-items-center">
    {isValidBlurhash(hash) ? (
      <BlurhashCanvas hash={hash} className="object-contain opacity-40" />
    ) : (
      <Spinner className="size-8" />
    )}
  </span>
);
