import { useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';

export interface GroupBannerImageProps {
  readonly src: string | undefined;
  readonly className?: string;
}

/** The banner of a server or one of its channels. Addresses in private networks are ignored. */
export function GroupBannerImage({ className, src }: GroupBannerImageProps) {
  const url = sanitizeUrl(src);
  const shown = useProxiedMediaUrl(url && !isPrivateHost(url) ? url : undefined);
  return shown && <FallbackImage src={shown} alt="" loading="lazy" className={className} />;
}
