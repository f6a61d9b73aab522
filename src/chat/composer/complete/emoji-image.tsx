import { useFallbackSource } from '#src/core/media/use-source-fallback.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { cn } from '#src/shell/ui/cn.ts';

export interface EmojiImageProps {
  readonly name: string;
  readonly url: string;
  readonly className?: string;
}

/** A custom emoji; nothing when its picture can't be shown. */
export function EmojiImage({ name, url, className }: EmojiImageProps) {
  const { src, onError, failed } = useFallbackSource(url);
  if (!src || failed || !parseUrl(url) || isPrivateHost(url)) return null;
  return (
    <img
      src={src}
      alt={`:${name}:`}
      draggable={false}
      decoding="async"
      className={cn('inline-block size-[1.2em] object-contain', className)}
      onError={onError}
    />
  );
}
