import { ChevronLeft, ChevronRight, Download, EyeOff, Share2, X } from 'lucide-react';
import * as DialogPrimitive from 'radix-ui/dialog';
import { useState, type CSSProperties, type KeyboardEvent, type MouseEvent } from 'react';
import { matchImetaUrl, type ImetaInfo } from '#src/core/profiles/imeta.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useBackClosableState } from '#src/shell/gestures/use-back-closable-state.ts';
import { useCover } from '#src/shell/gestures/covers.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { canShareFiles } from '../device/can-share.ts';
import { MEDIA_ACTION_MESSAGES, saveMedia, shareMedia } from '../device/media-actions.ts';
import { TaskButton } from '../device/task-button.tsx';
import { ChatImageMenuContext } from '../menu/chat-image-menu.ts';
import { useMediaWithFallback } from '../sources/use-media-with-fallback.ts';
import { VIDEO_PLAYER } from '../video/video-attribute.ts';
import { VideoPlayer } from '../video/video-player.tsx';
import { isVideoItem, type LightboxItem } from './types.ts';
import { useSwipe } from './use-swipe.ts';
import { ZoomableImage } from './zoomable-image.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'lightbox.title', defaultMessage: 'Pictures' },
  closeEsc: { id: 'lightbox.closeEsc', defaultMessage: 'Close (Esc)' },
  previous: { id: 'lightbox.previous', defaultMessage: 'Previous' },
  spoiler: { id: 'lightbox.spoiler', defaultMessage: 'SPOILER' },
  tapToReveal: { id: 'lightbox.tapToReveal', defaultMessage: 'Tap to reveal' },
  reveal: { id: 'lightbox.revealSpoiler', defaultMessage: 'Reveal spoiler' },
});

/** More dots would be useless. */
const MAX_DOTS = 10;
/** Gestures that are disabled while the viewer is open also look for this attribute. */
const LIGHTBOX_CONTENT = 'data-lightbox-content';
const TOP_BAR = 'data-lightbox-bar';
/** The viewer is black in every theme. */
const BUTTON = 'text-white/80 hover:bg-white/15! hover:text-white!';

export interface LightboxProps {
  readonly media: readonly LightboxItem[];
  readonly currentIndex: number;
  readonly onClose: () => void;
  /** Called only if there is a next item. The same applies to `onPrev` and the previous one. */
  readonly onNext: () => void;
  readonly onPrev: () => void;
}

/**
 * Shows images and videos over the whole page, one at a time. The back button, Escape and a click beside the image
 * close it.
 */
export function Lightbox({ media, currentIndex, onClose, onNext, onPrev }: LightboxProps) {
  const { formatMessage } = useAppIntl();
  useCover();
  const goOn = currentIndex < media.length - 1 ? onNext : undefined;
  const goBack = currentIndex > 0 ? onPrev : undefined;
  const swipe = useSwipe(currentIndex, { onClose, onNext: goOn, onPrevious: goBack });
  // If the viewer was opened with a spoiler, the user has asked to see it.
  const [revealed, setRevealed] = useState<readonly (string | undefined)[]>([media[currentIndex]?.url]);
  const [opener] = useState(() => document.activeElement);
  const giveFocusBack = (event: Event) => {
    event.preventDefault();
    if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
  };
  useBackClosableState({ open: true, onOpenChange: () => onClose() });
  const item = media[currentIndex];
  const isCovered = item?.spoiler === true && !revealed.includes(item.url);
  const onKeyDown = ({ key, target }: KeyboardEvent) => {
    if (target instanceof Element && target.closest(`[${VIDEO_PLAYER}], [role="menu"]`)) return;
    if (key === 'ArrowRight') goOn?.();
    if (key === 'ArrowLeft') goBack?.();
  };
  return (
    <DialogPrimitive.Root open onOpenChange={(open) => !open && onClose()}>
      <DialogPrimitive.Portal>
        <DialogPrimitive.Content
          {...{ [LIGHTBOX_CONTENT]: '' }}
          aria-describedby={undefined}
          className="fixed inset-0 z-250 animate-[ostrel-fade_200ms] touch-none overflow-hidden in-data-zoomed:touch-manipulation bg-[rgb(0_0_0/calc(0.9*var(--fade,1)))] text-white outline-none backdrop-blur-sm"
          {...swipe}
          onCloseAutoFocus={giveFocusBack}
          onKeyDown={onKeyDown}
          onClick={(event) => {
            // The message behind the viewer must not receive these events.
            event.stopPropagation();
            const place = event.target as Element;
            // An image's menu is inside the viewer only for React, not in the DOM.
            if (!event.currentTarget.contains(place)) return;
            if (!place.closest(`button, a, [${TOP_BAR}], [${VIDEO_PLAYER}]`)) onClose();
          }}
          onContextMenu={keepInside}
        >
          <DialogPrimitive.Title className="sr-only">{formatMessage(MESSAGES.title)}</DialogPrimitive.Title>
          <div className="size-full translate-y-(--shift-y) in-data-animated:transition-transform in-data-animated:duration-280 in-data-animated:ease-out">
            {[currentIndex - 1, currentIndex, currentIndex + 1].map((index) => {
              const slide = media[index];
              return (
                slide && (
                  <div
                    key={index}
                    aria-hidden={index !== currentIndex}
                    inert={index !== currentIndex}
                    className="absolute inset-0 grid translate-x-[calc(var(--slot)*100%+var(--shift-x,0px))] place-items-center px-2 pt-[calc(env(safe-area-inset-top)+3.5rem)] pb-[calc(env(safe-area-inset-bottom)+2.5rem)] in-data-animated:transition-transform in-data-animated:duration-280 in-data-animated:ease-out"
                    style={{ '--slot': index - currentIndex } as CSSProperties}
                  >
                    {slide.spoiler && !revealed.includes(slide.url) ? (
                      <CoveredSlide onReveal={() => setRevealed([...revealed, slide.url])} />
                    ) : isVideoItem(slide) ? (
                      <VideoSlide item={slide} isCurrent={index === currentIndex} />
                    ) : (
                      <ZoomableImage item={slide} isCurrent={index === currentIndex} />
                    )}
                  </div>
                )
              );
            })}
            <div
              {...{ [TOP_BAR]: '' }}
              className="absolute inset-x-0 top-[env(safe-area-inset-top)] flex h-14 items-center gap-1 ps-[max(0.75rem,env(safe-area-inset-left))] pe-[max(0.75rem,env(safe-area-inset-right))]"
            >
              <span className="num me-auto text-sm">{media.length > 1 && `${currentIndex + 1} / ${media.length}`}</span>
              {item && !isCovered && <ItemActions key={item.url} item={item} />}
              <IconButton
                label={formatMessage(COMMON_MESSAGES.close)}
                data-tip={formatMessage(MESSAGES.closeEsc)}
                className={BUTTON}
                onClick={onClose}
              >
                <X className="size-5" />
              </IconButton>
            </div>
            {media.length > 1 && media.length <= MAX_DOTS && <Dots count={media.length} current={currentIndex} />}
          </div>
          {goBack && (
            <IconButton
              label={formatMessage(MESSAGES.previous)}
              className={cn(BUTTON, 'absolute! top-1/2 left-3 -mt-5 size-10 max-md:hidden')}
              onClick={goBack}
            >
              <ChevronLeft className="size-6" />
            </IconButton>
          )}
          {goOn && (
            <IconButton
              label={formatMessage(COMMON_MESSAGES.next)}
              className={cn(BUTTON, 'absolute! top-1/2 right-3 -mt-5 size-10 max-md:hidden')}
              onClick={goOn}
            >
              <ChevronRight className="size-6" />
            </IconButton>
          )}
        </DialogPrimitive.Content>
      </DialogPrimitive.Portal>
    </DialogPrimitive.Root>
  );
}

const keepInside = (event: MouseEvent): void => event.stopPropagation();

/** For a single image, such as a profile picture. `imeta` may describe it. */
export function ImageLightbox({ src, imeta, ...props }: ImageLightboxProps) {
  const url = sanitizeMediaUrl(src) ?? '';
  const { encryption, fallbacks, dim, blurhash } = matchImetaUrl(url, imeta) ?? {};
  return (
    <Lightbox
      {...props}
      media={[{ url, encryption, fallbacks, dim, blurhash }]}
      currentIndex={0}
      onNext={stay}
      onPrev={stay}
    />
  );
}

interface ImageLightboxProps extends Pick<LightboxProps, 'onClose'> {
  readonly src: string;
  readonly imeta?: ImetaInfo | undefined;
}

const stay = () => {};

interface VideoSlideProps {
  readonly item: LightboxItem;
  readonly isCurrent: boolean;
}

/** Keeps the video from adding entries to the menu of the message behind the viewer. */
const VideoSlide = ({ item: { url, ...item }, isCurrent }: VideoSlideProps) => (
  <ChatImageMenuContext value={undefined}>
    <div className="grid size-full place-items-center [container-type:size]">
      <VideoPlayer {...item} spoiler={false} src={url} isLarge isCurrent={isCurrent} />
    </div>
  </ChatImageMenuContext>
);

/** Shown only if the item has loaded. */
function ItemActions({ item }: { readonly item: LightboxItem }) {
  const { formatMessage } = useAppIntl();
  const { resolved, failed } = useMediaWithFallback(item);
  if (failed || resolved.status !== 'ready') return null;
  const { src } = resolved;
  const noun = isVideoItem(item) ? 'video' : 'image';
  return (
    <>
      {canShareFiles() && (
        <TaskButton
          label={formatMessage(MEDIA_ACTION_MESSAGES.share, { noun })}
          icon={Share2}
          className={BUTTON}
          task={() => shareMedia(noun, src, item)}
        />
      )}
      <TaskButton
        label={formatMessage(MEDIA_ACTION_MESSAGES.download, { noun })}
        icon={Download}
        className={BUTTON}
        task={() => saveMedia(noun, src, item)}
      />
    </>
  );
}

function CoveredSlide({ onReveal }: { readonly onReveal: () => void }) {
  const { formatMessage } = useAppIntl();
  return (
    <button
      type="button"
      aria-label={formatMessage(MESSAGES.reveal)}
      className="grid justify-items-center gap-1 rounded-lg bg-white/10 px-10 py-8 text-sm"
      onClick={onReveal}
    >
      <EyeOff className="size-6" />
      <span className="font-semibold tracking-wide">{formatMessage(MESSAGES.spoiler)}</span>
      <span className="text-white/80">{formatMessage(MESSAGES.tapToReveal)}</span>
    </button>
  );
}

const Dots = ({ count, current }: { readonly count: number; readonly current: number }) => (
  <span
    aria-hidden
    className="absolute inset-x-0 bottom-[calc(env(safe-area-inset-bottom)+1rem)] flex justify-center gap-1.5 md:hidden"
  >
    {Array.from({ length: count }, (_, index) => (
      <span key={index} className={cn('size-1.5 rounded-full', index === current ? 'bg-white' : 'bg-white/40')} />
    ))}
  </span>
);
