import type { ImetaInfo } from '#src/core/profiles/imeta.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { useShownImage } from '#src/shell/ui/people/avatar.tsx';

export interface ProfileBannerProps {
  /** The profile's owner. Set it where the banner is shown without the reader's request. */
  readonly pubkey?: string;
  readonly src: string | undefined;
  readonly imeta: ImetaInfo | undefined;
  readonly className?: string;
}

/** Shows an empty band if there is no image. */
export function ProfileBanner({ pubkey, src, imeta, className }: ProfileBannerProps) {
  const shown = useShownImage(src, pubkey, imeta);
  return (
    <div className={cn('aspect-3/1 w-full overflow-hidden bg-wash-2', className)}>
      <FallbackImage
        key={src}
        src={sanitizeMediaUrl(shown.src)}
        imeta={shown.imeta}
        loading="lazy"
        decoding="async"
        className="size-full object-cover"
      />
    </div>
  );
}
