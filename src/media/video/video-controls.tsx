import { Maximize, Minimize, Pause, Play, Volume1, Volume2, VolumeX } from 'lucide-react';
import { useState } from 'react';
import { formatDuration } from '#src/core/time-format.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Slider } from '#src/shell/ui/inputs/slider.tsx';
import { seekTo, setVolume, togglePlaying } from '../playback/steer-media.ts';
import { useCurrentTime, useIsPlaying, useMediaLength, useMediaValue } from '../playback/use-media-value.ts';

export const VIDEO_MESSAGES = messageDescriptorMap({
  play: { id: 'videoPlayer.play', defaultMessage: 'Play' },
  pause: { id: 'videoPlayer.pause', defaultMessage: 'Pause' },
  seek: { id: 'videoPlayer.seek', defaultMessage: 'Seek' },
  mute: { id: 'videoPlayer.mute', defaultMessage: 'Mute' },
  unmute: { id: 'videoPlayer.unmute', defaultMessage: 'Unmute' },
  volume: { id: 'videoPlayer.volume', defaultMessage: 'Volume' },
  fullscreen: { id: 'videoPlayer.fullscreen', defaultMessage: 'Fullscreen' },
  exitFullscreen: { id: 'videoPlayer.exitFullscreen', defaultMessage: 'Exit fullscreen' },
});

/** Videos look the same in all themes, so their controls are always white. */
export const ON_FILM = 'size-8! text-white hover:bg-white/20! hover:text-white!';
const SLIDER = '[--ink-primary:white] [--wash-3:rgb(255_255_255/0.35)]';

interface VideoControlsProps {
  readonly video: HTMLVideoElement;
  readonly isShown: boolean;
  readonly isFullscreen: boolean;
  readonly onFullscreen: () => void;
}

/** The bar below a video that has been started. */
export function VideoControls({ video, isShown, isFullscreen, onFullscreen }: VideoControlsProps) {
  const { formatMessage } = useAppIntl();
  const isPlaying = useIsPlaying(video);
  const time = useCurrentTime(video);
  const length = useMediaLength(video);
  const times = `${formatDuration(time)} / ${formatDuration(length)}`;
  return (
    <div
      // A slow movement on a slider isn't a long press.
      onPointerDown={(event) => event.stopPropagation()}
      className={cn(
        'absolute inset-x-0 bottom-0 bg-linear-to-t from-black/75 to-transparent px-2 pt-6 pb-1 transition-opacity focus-within:opacity-100',
        !isShown && 'opacity-0 not-focus-within:pointer-events-none',
        isFullscreen &&
          'pb-[calc(env(safe-area-inset-bottom)+0.5rem)] touch:pb-[calc(env(safe-area-inset-bottom)+2rem)]',
      )}
    >
      <Slider
        aria-label={formatMessage(VIDEO_MESSAGES.seek)}
        aria-valuetext={times}
        value={Math.min(time, length)}
        max={length}
        step={0.1}
        disabled={length === 0}
        className={cn('block h-5 w-full', SLIDER)}
        onValueChange={(seconds) => seekTo(video, seconds)}
      />
      <div className="flex items-center">
        <IconButton
          label={formatMessage(isPlaying ? VIDEO_MESSAGES.pause : VIDEO_MESSAGES.play)}
          className={ON_FILM}
          onClick={() => togglePlaying(video)}
        >
          {isPlaying ? <Pause className="size-5" /> : <Play className="size-5" />}
        </IconButton>
        <VolumeControl video={video} />
        <span className="num ms-1 truncate text-xs">{times}</span>
        <IconButton
          label={formatMessage(isFullscreen ? VIDEO_MESSAGES.exitFullscreen : VIDEO_MESSAGES.fullscreen)}
          className={cn(ON_FILM, 'ms-auto')}
          onClick={onFullscreen}
        >
          {isFullscreen ? <Minimize className="size-5" /> : <Maximize className="size-5" />}
        </IconButton>
      </div>
    </div>
  );
}

function VolumeControl({ video }: { readonly video: HTMLVideoElement }) {
  const { formatMessage } = useAppIntl();
  const volume = useMediaValue(video, (element) => (element.muted ? 0 : element.volume), 1);
  /** The last audible volume, for turning the sound on again. */
  const [loud, setLoud] = useState(1);
  const choose = (next: number) => {
    if (next > 0) setLoud(next);
    setVolume(video, next);
  };
  const toggle = () => {
    if (volume > 0) setLoud(volume);
    setVolume(video, volume > 0 ? 0 : loud);
  };
  const Icon = volume === 0 ? VolumeX : volume < 0.5 ? Volume1 : Volume2;
  return (
    <span className="group/volume flex items-center">
      <IconButton
        label={formatMessage(volume === 0 ? VIDEO_MESSAGES.unmute : VIDEO_MESSAGES.mute)}
        className={ON_FILM}
        onClick={toggle}
      >
        <Icon className="size-5" />
      </IconButton>
      <Slider
        aria-label={formatMessage(VIDEO_MESSAGES.volume)}
        aria-valuetext={`${Math.round(volume * 100)} %`}
        value={volume}
        max={1}
        step={0.02}
        onValueChange={choose}
        className={cn(
          'w-0 opacity-0 transition-[width,opacity] group-focus-within/volume:w-16 group-focus-within/volume:opacity-100 group-hover/volume:w-16 group-hover/volume:opacity-100 touch:hidden',
          SLIDER,
        )}
      />
    </span>
  );
}
