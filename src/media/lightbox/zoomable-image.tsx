import { Copy, Download, Share2 } from 'lucide-react';
import { useState, type ReactElement } from 'react';
import { canCopyImage } from '#src/core/media/can-copy-image.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
} from '#src/shell/ui/menus/context-menu.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { canShareFiles } from '../device/can-share.ts';
import { copyPicture, MEDIA_ACTION_MESSAGES, saveMedia, shareMedia } from '../device/media-actions.ts';
import { BlurhashCanvas, isValidBlurhash } from '../pictures/blurhash-canvas.tsx';
import { StillAwareImage } from '../pictures/still-aware-image.tsx';
import { MediaFallback } from '../sources/media-fallback.tsx';
import { useMediaWithFallback } from '../sources/use-media-with-fallback.ts';
import type { LightboxItem } from './types.ts';
import { useZoom } from './use-zoom.ts';

interface ZoomableImageProps {
  readonly item: LightboxItem;
  readonly isCurrent: boolean;
}

/** An image that fits the screen, and can be zoomed. */
export function ZoomableImage({ item, isCurrent }: ZoomableImageProps) {
  const { resolved, failed, onError, drawing, fallbackProps } = useMediaWithFallback(item);
  const [loadedSrc, setLoadedSrc] = useState<string>();
  const zoom = useZoom(isCurrent);
  if (failed) return <MediaFallback kind="image" {...fallbackProps} />;
  const src = resolved.status === 'ready' ? resolved.src : undefined;
  const isLoaded = src !== undefined && src === loadedSrc;
  return (
    <PictureMenu src={src} item={item} isDisabled={!isLoaded}>
      {/* eslint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- a click beside the picture closes the viewer, one on it does not */}
      <div
        {...zoom}
        className="relative size-full"
        onClick={(event) => event.target !== event.currentTarget && event.stopPropagation()}
      >
        {!isLoaded && <Waiting hash={item.blurhash} />}
        {src && (
          <StillAwareImage
            src={src}
            {...drawing}
            alt={item.alt ?? ''}
            draggable={false}
            className={cn(
              'absolute inset-0 m-auto max-h-full max-w-full object-contain transition-opacity duration-300 select-none [-webkit-touch-callout:none]',
              !isLoaded && 'opacity-0',
            )}
            onLoad={() => setLoadedSrc(src)}
            onError={onError}
          />
        )}
      </div>
    </PictureMenu>
  );
}

interface PictureMenuProps {
  readonly src: string | undefined;
  readonly item: LightboxItem;
  readonly isDisabled: boolean;
  /** The element that opens the menu. */
  readonly children: ReactElement;
}

function PictureMenu({ src, item, isDisabled, children }: PictureMenuProps) {
  const { formatMessage } = useAppIntl();
  const withSource = (act: (address: string) => Promise<void>) => () => {
    if (src) void act(src);
  };
  return (
    <ContextMenu>
      <ContextMenuTrigger asChild disabled={isDisabled}>
        {children}
      </ContextMenuTrigger>
      <ContextMenuContent>
        <ContextMenuItem onSelect={withSource((address) => saveMedia('image', address, item))}>
          <Download className="size-4" />
          {formatMessage(MEDIA_ACTION_MESSAGES.saveImage)}
        </ContextMenuItem>
        {canShareFiles() && (
          <ContextMenuItem onSelect={withSource((address) => shareMedia('image', address, item))}>
            <Share2 className="size-4" />
            {formatMessage(MEDIA_ACTION_MESSAGES.share, { noun: 'image' })}
          </ContextMenuItem>
        )}
        {canCopyImage() && (
          <ContextMenuItem onSelect={withSource(copyPicture)}>
            <Copy className="size-4" />
            {formatMessage(MEDIA_ACTION_MESSAGES.copyImage)}
          </ContextMenuItem>
        )}
      </ContextMenuContent>
    </ContextMenu>
  );
}

const Waiting = ({ hash }: { readonly hash: string | undefined }) => (
  <span aria-hidden className="pointer-events-none absolute inset-0 grid place-items-center">
    {isValidBlurhash(hash) ? (
      <BlurhashCanvas hash={hash} className="object-contain opacity-40" />
    ) : (
      <Spinner className="size-8" />
    )}
  </span>
);
