import type { Rumor } from '#src/core/contracts/events.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import { cn } from '#src/shell/ui/cn.ts';

/** The URL of an event's image; `undefined` if media of its author is held back. */
export function useLoadablePicture({ id, pubkey }: Rumor, url: string | undefined): string | undefined {
  const isHeld = useMediaHostHold(pubkey, id);
  const src = sanitizeMediaUrl(url);
  return src && !isHeld(src) ? src : undefined;
}

interface PicturePlaceProps {
  readonly src: string;
  readonly alt?: string | undefined;
  readonly className?: string;
}

/** Reserves the image's space before it loads. */
export const PicturePlace = ({ src, alt, className }: PicturePlaceProps) => (
  <div className={cn('h-40 overflow-hidden rounded-md bg-wash', className)}>
    <FallbackImage src={src} alt={alt} loading="lazy" className="size-full object-cover" />
  </div>
);
