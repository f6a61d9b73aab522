import { Play } from 'lucide-react';
import { useEffect, useState, type PointerEvent } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useStillMedia } from '#src/shell/gestures/reduced-effects.ts';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useMessagePress } from '../menu/use-message-press.ts';
import { BlurhashCanvas } from '../pictures/blurhash-canvas.tsx';
import { SpoilerCover } from '../pictures/spoiler-cover.tsx';
import { togglePlaying } from '../playback/steer-media.ts';
import { useIsPlaying } from '../playback/use-media-value.ts';
import { MediaFallback } from '../sources/media-fallback.tsx';
import { useMediaWithFallback } from '../sources/use-media-with-fallback.ts';
import { messageVideoBox } from './video-box.ts';
import { VIDEO_MESSAGES } from './video-controls.tsx';
import type { VideoPlayerProps } from './video-player.tsx';

/** An animation that was sent as a video. It plays by itself, except for readers who prefer still images. */
export function GifClip({ src: url, dim, blurhash, mime, encryption, fallbacks, alt, spoiler }: VideoPlayerProps) {
  const { formatMessage } = useAppIntl();
  const isStill = useStillMedia();
  const { resolved, failed, onError, fallbackProps } = useMediaWithFallback({ url, mime, encryption, fallbacks });
  const [video, setVideo] = useState<HTMLVideoElement | null>(null);
  const [isRevealed, setIsRevealed] = useState(false);
  const [isStopped, setIsStopped] = useState(false);
  const isPlaying = useIsPlaying(video);
  const press = useMessagePress();
  const isCovered = spoiler === true && !isRevealed;
  useEffect(() => {
    if (isStill) video?.pause();
    else void video?.play().catch(() => {}); // In a background tab, it starts when that is shown.
  }, [video, isStill]);
  const box = {
    className: 'relative my-1 block max-w-full overflow-hidden rounded-lg bg-muted',
    style: messageVideoBox(dim),
  };
  if (failed) {
    return (
      <span {...box}>
        <MediaFallback compact kind="gif" {...fallbackProps} />
      </span>
    );
  }

  const byMouse = (action: (clip: HTMLVideoElement) => void) => (event: PointerEvent) => {
    if (isStill && video && event.pointerType === 'mouse') action(video);
  };
  return (
    <span {...box}>
      {resolved.status === 'ready' ? (
        <button
          type="button"
          aria-label={alt || formatMessage(isPlaying ? VIDEO_MESSAGES.pause : VIDEO_MESSAGES.play)}
          className="absolute inset-0 -outline-offset-2"
          {...press}
          onPointerEnter={byMouse((clip) => void clip.play().catch(() => {}))}
          onPointerLeave={byMouse((clip) => clip.pause())}
          onClick={(event) => {
            event.stopPropagation();
            setIsStopped(isPlaying);
            if (video) togglePlaying(video);
          }}
        >
          <video
            ref={setVideo}
            src={resolved.src}
            muted
            loop
            playsInline
            disablePictureInPicture
            preload="metadata"
            className="absolute inset-0 size-full object-cover"
            onError={onError}
          />
          {(isStill || isStopped) && !isPlaying && (
            <span className="absolute inset-0 m-auto grid size-10 place-items-center rounded-full bg-black/60 text-white">
              <Play aria-hidden className="size-4 fill-current" />
            </span>
          )}
        </button>
      ) : (
        <>
          <BlurhashCanvas hash={blurhash} className="absolute inset-0" />
          <Spinner className="absolute inset-0 m-auto size-6" />
        </>
      )}
      {isCovered && <SpoilerCover onReveal={() => setIsRevealed(true)} />}
    </span>
  );
}
