import { ExternalLink, Image, ImageOff, LockOpen, RotateCw } from 'lucide-react';
import type { MouseEvent, SyntheticEvent } from 'react';
import { formatByteSize } from '#src/core/media/file-names.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import type { MediaFallbackState } from './use-media-with-fallback.ts';

const MESSAGES = messageDescriptorMap({
  unavailable: {
    id: 'mediaFallback.unavailable',
    defaultMessage:
      '{kind, select, image {Image unavailable} video {Video unavailable} audio {Audio unavailable} gif {GIF unavailable} other {Media unavailable}}',
  },
  unavailableTitle: {
    id: 'mediaFallback.unavailableTitle',
    defaultMessage:
      '{kind, select, image {Image unavailable. Tap to retry} video {Video unavailable. Tap to retry} audio {Audio unavailable. Tap to retry} gif {GIF unavailable. Tap to retry} other {Media unavailable. Tap to retry}}',
  },
  retryLabel: {
    id: 'mediaFallback.retryLabel',
    defaultMessage:
      '{kind, select, image {Retry loading image} video {Retry loading video} audio {Retry loading audio} gif {Retry loading GIF} other {Retry loading media}}',
  },
  oversized: {
    id: 'mediaFallback.oversized',
    defaultMessage:
      '{kind, select, image {Image is large ({size})} video {Video is large ({size})} audio {Audio is large ({size})} gif {GIF is large ({size})} other {Media is large ({size})}}',
  },
  oversizedTitle: {
    id: 'mediaFallback.oversizedTitle',
    defaultMessage:
      '{kind, select, image {Image is {size}. Tap to decrypt anyway} video {Video is {size}. Tap to decrypt anyway} audio {Audio is {size}. Tap to decrypt anyway} gif {GIF is {size}. Tap to decrypt anyway} other {Media is {size}. Tap to decrypt anyway}}',
  },
  decryptLabel: {
    id: 'mediaFallback.decryptLabel',
    defaultMessage:
      '{kind, select, image {Decrypt image anyway} video {Decrypt video anyway} audio {Decrypt audio anyway} gif {Decrypt GIF anyway} other {Decrypt media anyway}}',
  },
  decryptAnyway: { id: 'mediaFallback.decryptAnyway', defaultMessage: 'Decrypt anyway' },
  showLabel: { id: 'mediaFallback.showLabel', defaultMessage: 'Show the large image' },
  showAnyway: { id: 'mediaFallback.showAnyway', defaultMessage: 'Show anyway' },
  openInNewTab: { id: 'mediaFallback.openInNewTab', defaultMessage: 'Open in a new tab' },
});

export interface MediaFallbackProps extends MediaFallbackState {
  readonly kind?: 'image' | 'video' | 'audio' | 'gif' | 'other';
  /** Fills the space that the media would have. */
  readonly compact?: boolean;
  readonly className?: string;
}

/** Shown for media that can't be loaded, or is too large to be opened without asking. */
export function MediaFallback({ kind = 'other', compact = false, className, ...state }: MediaFallbackProps) {
  const { url, onRetry, oversized, dimensions, onOpenAnyway } = state;
  const { formatMessage } = useAppIntl();
  const size = dimensions ?? formatByteSize(oversized);
  const isOversized = (dimensions ?? oversized) !== undefined && onOpenAnyway !== undefined;
  const isOpened = dimensions !== undefined;
  const act = (event: MouseEvent) => {
    swallow(event);
    if (isOversized) onOpenAnyway();
    else onRetry();
  };
  const openLabel = isOpened ? MESSAGES.showLabel : MESSAGES.decryptLabel;
  const openTitle = isOpened ? MESSAGES.showLabel : MESSAGES.oversizedTitle;
  const label = formatMessage(isOversized ? openLabel : MESSAGES.retryLabel, { kind });
  const Icon = isOversized ? (isOpened ? Image : LockOpen) : RotateCw;
  if (compact) {
    return (
      <button
        type="button"
        aria-label={label}
        data-tip={formatMessage(isOversized ? openTitle : MESSAGES.unavailableTitle, { kind, size })}
        className={cn(
          'grid size-full place-content-center justify-items-center gap-1 bg-wash text-xs text-muted-foreground -outline-offset-2',
          className,
        )}
        onClick={act}
      >
        <Icon />
        {isOversized ? size : formatMessage(COMMON_MESSAGES.retry)}
      </button>
    );
  }
  return (
    // eslint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- it only keeps presses to itself
    <div
      className={cn(
        'flex w-fit max-w-full flex-wrap items-center gap-x-2 gap-y-1 rounded-lg border border-line bg-wash py-1.5 ps-3 pe-1.5 text-sm text-muted-foreground',
        className,
      )}
      onClick={swallow}
      onPointerDown={(event) => event.stopPropagation()}
    >
      <ImageOff aria-hidden />
      {formatMessage(isOversized ? MESSAGES.oversized : MESSAGES.unavailable, { kind, size })}
      {isOversized ? (
        <Button size="small" variant="ghost" onClick={act}>
          {formatMessage(isOpened ? MESSAGES.showAnyway : MESSAGES.decryptAnyway)}
        </Button>
      ) : (
        <>
          <IconButton label={label} onClick={act}>
            <RotateCw className="size-4" />
          </IconButton>
          <a
            href={url}
            target="_blank"
            rel="noopener noreferrer"
            aria-label={formatMessage(MESSAGES.openInNewTab)}
            data-tip={formatMessage(MESSAGES.openInNewTab)}
            className="icon-btn"
            onClick={(event) => event.stopPropagation()}
          >
            <ExternalLink className="size-4" />
          </a>
        </>
      )}
    </div>
  );
}

/** The message and the viewer around it have their own click handlers. */
function swallow(event: SyntheticEvent): void {
  event.preventDefault();
  event.stopPropagation();
}
