import { Download, Play, Share2 } from 'lucide-react';
import { useEffect, useState, type MouseEvent, type SyntheticEvent } from 'react';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { PlainImage } from '../pictures/still-aware-image.tsx';
import { canShareFiles } from '../device/can-share.ts';
import { MEDIA_ACTION_MESSAGES, saveMedia, shareMedia } from '../device/media-actions.ts';
import { TaskButton } from '../device/task-button.tsx';
import { useChatImageMenu, type MenuAction } from '../menu/chat-image-menu.ts';
import { useLongPress } from '../menu/use-long-press.ts';
import { BlurhashCanvas } from '../pictures/blurhash-canvas.tsx';
import { getEmbedSize, rememberEmbedSize } from '../pictures/picture-sizes.ts';
import { SpoilerCover } from '../pictures/spoiler-cover.tsx';
import { togglePlaying } from '../playback/steer-media.ts';
import { useIsPlaying } from '../playback/use-media-value.ts';
import { MediaFallback } from '../sources/media-fallback.tsx';
import { useMediaWithFallback } from '../sources/use-media-with-fallback.ts';
import { GifClip } from './gif-clip.tsx';
import { useFullscreen } from './use-fullscreen.ts';
import { useMediaSession } from './use-media-session.ts';
import { useShownControls } from './use-shown-controls.ts';
import { useVideoPoster } from './use-video-poster.ts';
import { VIDEO_PLAYER } from './video-attribute.ts';
import { messageVideoBox } from './video-box.ts';
import { ON_FILM, VIDEO_MESSAGES, VideoControls } from './video-controls.tsx';
import { ratioOf, screenVideoBox } from './video-ratio.ts';

const MESSAGES = messageDescriptorMap({
  save: { id: 'videoPlayer.saveVideo', defaultMessage: 'Save video' },
});

/** Without a poster, browsers fill the video with a colour of their own. */
const BLANK_POSTER = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==';
const VISIBLE_SHARE = 0.25;

export interface VideoPlayerProps {
  /** The video's URL, which also identifies it. */
  readonly src: string;
  readonly poster?: string | undefined;
  /** Such as "800x600". */
  readonly dim?: string | undefined;
  readonly blurhash?: string | undefined;
  readonly mime?: string | undefined;
  readonly encryption?: AttachmentEncryption | undefined;
  readonly fallbacks?: readonly string[] | undefined;
  /** For the device's lock screen and media keys. */
  readonly title?: string | undefined;
  /** A silent clip that repeats, without controls. */
  readonly gif?: boolean;
  /** For viewers, which have their own buttons for saving. The player takes all available space. */
  readonly isLarge?: boolean;
  /** False stops the video, for example when the viewer shows another one. */
  readonly isCurrent?: boolean;
  readonly spoiler?: boolean | undefined;
  readonly alt?: string | undefined;
}

/** A video. It loads from any of its URLs, and is decrypted if necessary. */
export function VideoPlayer({ gif = false, ...props }: VideoPlayerProps) {
  return gif ? <GifClip {...props} /> : <Film {...props} />;
}

function Film(props: Omit<VideoPlayerProps, 'gif'>) {
  const { src: url, dim, blurhash, mime, encryption, fallbacks, alt, isLarge = false, isCurrent = true } = props;
  const { formatMessage } = useAppIntl();
  const { resolved, failed, onError, fallbackProps } = useMediaWithFallback({ url, mime, encryption, fallbacks });
  const src = resolved.status === 'ready' ? resolved.src : undefined;
  const poster = useVideoPoster({ url, src, poster: props.poster, encryption });
  const [box, setBox] = useState<HTMLElement | null>(null);
  const [video, setVideo] = useState<HTMLVideoElement | null>(null);
  const [hasStarted, setHasStarted] = useState(false);
  const [hasFrame, setHasFrame] = useState(false);
  const [shownPoster, setShownPoster] = useState<string>();
  const [isRevealed, setIsRevealed] = useState(false);
  const [knownSize] = useState(() => (ratioOf(dim) ? dim : getEmbedSize(url)));
  const [natural, setNatural] = useState<string>();
  const isPlaying = useIsPlaying(video);
  const { isFullscreen, toggle: toggleFullscreen } = useFullscreen(box, video);
  const controls = useShownControls(isPlaying);
  const isSlow = useDelayedFlag(!src);
  useMediaSession(hasStarted ? video : null, { title: props.title, poster });
  usePauseOutOfSight(box, video);
  useEffect(() => {
    if (!isCurrent) video?.pause();
  }, [video, isCurrent]);

  const menu = useChatImageMenu();
  const identity = { url, mime };
  const actions = (): MenuAction[] => {
    if (!src) return [];
    const save = () => void saveMedia('video', src, identity);
    const share = () => void shareMedia('video', src, identity);
    const shareLabel = formatMessage(MEDIA_ACTION_MESSAGES.share, { noun: 'video' });
    return [
      { id: 'video-save', label: formatMessage(MESSAGES.save), icon: Download, onSelect: save },
      ...(canShareFiles() ? [{ id: 'video-share', label: shareLabel, icon: Share2, onSelect: share }] : []),
    ];
  };
  const isCovered = props.spoiler === true && !isRevealed;
  const hasLongPress = menu?.isTouch && src && !isFullscreen && !isCovered;
  const press = useLongPress(hasLongPress ? () => menu.openSheet(actions()) : undefined, { allowInteractive: true });
  const onContextMenu = (event: MouseEvent) => {
    press.onContextMenu(event);
    if (!menu || !src || isCovered) return;
    if (menu.isTouch) event.preventDefault();
    else menu.stage(actions());
  };

  const ratio = ratioOf(knownSize) ?? ratioOf(natural);
  const style = isLarge ? screenVideoBox(ratio) : messageVideoBox(knownSize, ratio);
  const fit = isFullscreen || !knownSize ? 'object-contain' : 'object-cover';
  if (failed) {
    return (
      <div className="my-1 grid max-w-full place-items-center rounded-lg bg-wash" style={style}>
        <MediaFallback kind="video" {...fallbackProps} />
      </div>
    );
  }

  const start = () => {
    if (!video || isShownAlone(video)) return;
    togglePlaying(video);
    controls.reveal();
  };
  const onMetadata = ({ currentTarget: { videoWidth, videoHeight } }: SyntheticEvent<HTMLVideoElement>) => {
    rememberEmbedSize(url, videoWidth, videoHeight);
    if (videoWidth && videoHeight) setNatural(`${videoWidth}x${videoHeight}`);
  };
  return (
    // eslint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- it only keeps presses to itself
    <div
      ref={setBox}
      {...{ [VIDEO_PLAYER]: '' }}
      {...press}
      className={cn(
        'relative max-w-full overflow-hidden bg-black text-white select-none',
        !isFullscreen && !isLarge && 'my-1 rounded-lg',
      )}
      style={isFullscreen ? undefined : style}
      onClick={keepInside}
      onContextMenu={onContextMenu}
      onMouseMove={controls.reveal}
      onMouseLeave={controls.hideSoon}
      onFocus={controls.reveal}
    >
      {!hasStarted && !shownPoster && <BlurhashCanvas hash={blurhash} className="absolute inset-0" />}
      {src && (
        // eslint-disable-next-line jsx-a11y/media-has-caption -- people send films without subtitles
        <video
          key={src}
          ref={setVideo}
          src={src}
          poster={BLANK_POSTER}
          playsInline
          loop
          preload="metadata"
          x-webkit-airplay="allow"
          aria-label={isCovered ? undefined : alt}
          className={cn('absolute inset-0 size-full', fit, !hasStarted && (poster || !hasFrame) && 'opacity-0')}
          onLoadedMetadata={onMetadata}
          onLoadedData={() => setHasFrame(true)}
          onPlay={() => {
            setHasStarted(true);
            controls.reveal();
          }}
          onError={onError}
          onClick={start}
        />
      )}
      {poster && !hasStarted && (
        <PlainImage
          src={poster}
          alt=""
          className={cn(
            'pointer-events-none absolute inset-0 size-full transition-opacity',
            fit,
            shownPoster !== poster && 'opacity-0',
          )}
          onLoad={() => setShownPoster(poster)}
        />
      )}
      {isSlow && <Spinner className="absolute inset-0 m-auto size-8" />}
      {src && !hasStarted && !isCovered && (
        <button
          type="button"
          aria-label={formatMessage(VIDEO_MESSAGES.play)}
          className="group absolute inset-0 grid place-items-center bg-black/25 -outline-offset-2"
          onClick={start}
        >
          <span className="grid size-14 place-items-center rounded-full bg-black/60 transition-transform group-hover:scale-105">
            <Play aria-hidden className="size-6 translate-x-0.5 fill-current" />
          </span>
        </button>
      )}
      {src && !isLarge && !isCovered && (
        <TaskButton
          label={formatMessage(MEDIA_ACTION_MESSAGES.download, { noun: 'video' })}
          icon={Download}
          task={() => saveMedia('video', src, identity)}
          className={cn(
            ON_FILM,
            'absolute! top-2 right-2 bg-black/50! transition-opacity focus-visible:opacity-100',
            hasStarted && !controls.areShown && 'pointer-events-none opacity-0',
          )}
        />
      )}
      {video && hasStarted && (
        <VideoControls
          video={video}
          isShown={controls.areShown}
          isFullscreen={isFullscreen}
          onFullscreen={() => void toggleFullscreen()}
        />
      )}
      {isCovered && <SpoilerCover onReveal={() => setIsRevealed(true)} />}
    </div>
  );
}

/** The message around it has its own handlers. */
const keepInside = (event: SyntheticEvent): void => event.stopPropagation();

/** Some phones play videos on a screen of their own, which has its own buttons. */
const isShownAlone = (video: HTMLVideoElement & { readonly webkitDisplayingFullscreen?: boolean }): boolean =>
  video.webkitDisplayingFullscreen === true || document.fullscreenElement === video;

/** Pauses a video that has been scrolled out of sight. */
function usePauseOutOfSight(box: HTMLElement | null, video: HTMLVideoElement | null): void {
  useEffect(() => {
    if (!box || !video) return undefined;
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (entry && !entry.isIntersecting) video.pause();
      },
      { threshold: VISIBLE_SHARE },
    );
    observer.observe(box);
    return () => observer.disconnect();
  }, [box, video]);
}
