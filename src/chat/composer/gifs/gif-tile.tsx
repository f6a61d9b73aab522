import { ImageOff, Star } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { StillAwareImage } from '#src/media/pictures/still-aware-image.tsx';
import { whenNear } from '#src/media/pictures/when-near.ts';
import type { Gif } from '#src/personal/gifs/gif.ts';
import { useStillMedia } from '#src/shell/gestures/reduced-effects.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { gifTileHeight } from './plan-masonry.ts';

const MESSAGES = messageDescriptorMap({
  addFavorite: { id: 'gifPicker.addFavorite', defaultMessage: 'Add to favorites' },
  removeFavorite: { id: 'gifPicker.removeFavorite', defaultMessage: 'Remove from favorites' },
});

const NEAR_PX = 300;

export interface GifTileProps {
  readonly gif: Gif;
  readonly isFavorite: boolean;
  readonly onSelect: (gif: Gif) => void;
  readonly onToggleFavorite: (gif: Gif) => void;
}

export function GifTile({ gif, isFavorite, onSelect, onToggleFavorite }: GifTileProps) {
  const { formatMessage } = useAppIntl();
  const tile = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  // If the user prefers still images, it only plays under the pointer.
  const isStill = useStillMedia();
  const [isPointed, setPointed] = useState(false);
  const [state, setState] = useState<'loading' | 'there' | 'failed'>('loading');
  useEffect(() => (tile.current ? whenNear(tile.current, NEAR_PX, () => setNear(true)) : undefined), []);
  const { previewSources = [], title, url } = gif;
  const classes = cn('size-full object-cover transition-opacity duration-200', state === 'loading' && 'opacity-0');
  const onLoad = () => setState('there');
  const onError = () => setState('failed');
  return (
    <div
      ref={tile}
      onPointerEnter={() => setPointed(true)}
      onPointerLeave={() => setPointed(false)}
      className="group relative overflow-hidden rounded-md bg-wash-2"
      style={{ height: `${gifTileHeight(gif)}px` }}
    >
      <button
        type="button"
        title={title}
        aria-label={title || 'GIF'}
        className="block size-full"
        onClick={() => onSelect(gif)}
      >
        {state === 'loading' && <Skeleton className="absolute inset-0" />}
        {state === 'failed' ? (
          <ImageOff aria-hidden className="m-auto text-muted-foreground" />
        ) : isNear && previewSources.length > 0 ? (
          <PreviewVideo
            sources={previewSources}
            plays={!isStill || isPointed}
            className={classes}
            onLoad={onLoad}
            onError={onError}
          />
        ) : (
          isNear && <StillAwareImage src={url} alt="" className={classes} onLoad={onLoad} onError={onError} />
        )}
        {title && (
          <span className="pointer-events-none absolute inset-x-0 bottom-0 hidden truncate bg-linear-to-t from-black/75 px-2 pt-4 pb-1 text-start text-xs text-white group-hover:block">
            {title}
          </span>
        )}
      </button>
      <span className="pointer-events-none absolute inset-0 rounded-md ring-(--focus) ring-inset group-hover:ring-2" />
      <button
        type="button"
        aria-pressed={isFavorite}
        aria-label={formatMessage(isFavorite ? MESSAGES.removeFavorite : MESSAGES.addFavorite)}
        data-tip={formatMessage(isFavorite ? MESSAGES.removeFavorite : MESSAGES.addFavorite)}
        className={cn(
          'absolute top-0 right-0 grid size-9 place-items-center text-white touch:size-11',
          // Always visible on touch screens, which have no hover.
          !isFavorite && 'opacity-0 group-hover:opacity-100 focus-visible:opacity-100 touch:opacity-100',
        )}
        onClick={() => onToggleFavorite(gif)}
      >
        <span className="grid size-6 place-items-center rounded-full bg-black/60">
          <Star className={cn('size-3.5', isFavorite && 'fill-current')} />
        </span>
      </button>
    </div>
  );
}

interface PreviewVideoProps {
  readonly sources: NonNullable<Gif['previewSources']>;
  readonly plays: boolean;
  readonly className: string;
  readonly onLoad: () => void;
  readonly onError: () => void;
}

function PreviewVideo({ sources, plays, className, onLoad, onError }: PreviewVideoProps) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    if (plays) video.current?.play().catch(() => {}); // The video may have been removed meanwhile.
    else video.current?.pause();
  }, [plays]);
  return (
    <video ref={video} muted loop playsInline disablePictureInPicture className={className} onLoadedData={onLoad}>
      {sources.map(({ src, type }, at) => (
        <source key={src} src={src} type={type} {...(at === sources.length - 1 && { onError })} />
      ))}
    </video>
  );
}
