import { Download, Music, Pause, Play } from 'lucide-react';
import {
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from 'react';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { formatByteSize } from '#src/core/media/file-names.ts';
import { formatDuration } from '#src/core/time-format.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAudioTags, useAudioWaveform } from '#src/media/audio/audio-details.ts';
import { MEDIA_ACTION_MESSAGES, saveMedia } from '#src/media/device/media-actions.ts';
import { TaskButton } from '#src/media/device/task-button.tsx';
import { fileTypeLabel } from '#src/media/files/file-types.tsx';
import { seekTo } from '#src/media/playback/steer-media.ts';
import { useCurrentTime, useIsPlaying, useMediaLength } from '#src/media/playback/use-media-value.ts';
import { MediaFallback } from '#src/media/sources/media-fallback.tsx';
import { useMediaWithFallback } from '#src/media/sources/use-media-with-fallback.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { parseWaveform, resampleWaveform } from '#src/chat/render/text/waveform.ts';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';
import { pauseOtherAudio, playNextAudio, registerAudioPlayer } from './audio-players.ts';

const MESSAGES = messageDescriptorMap({
  play: { id: 'audioMessage.play', defaultMessage: 'Play' },
  pause: { id: 'audioMessage.pause', defaultMessage: 'Pause' },
  seek: { id: 'audioMessage.seek', defaultMessage: 'Seek' },
  audio: { id: 'audioMessage.audio', defaultMessage: 'Audio' },
});

const KEY_STEP_SECS = 5;
const MIN_BAR_PX = 4;
const BAR_RANGE_PX = 24;

export interface AudioMessagePlayerProps {
  readonly src: string;
  readonly mime?: string | undefined;
  readonly encryption?: AttachmentEncryption | undefined;
  readonly fallbacks?: readonly string[] | undefined;
  /** From the sender: numbers up to 100, and seconds. */
  readonly waveform?: string | undefined;
  readonly duration?: string | undefined;
  /** The file's name. */
  readonly name?: string | undefined;
  readonly size?: number | undefined;
}

/** Plays a voice message or music. When it ends, the next player below starts. */
export function AudioMessagePlayer({ src: url, mime, encryption, fallbacks, ...declared }: AudioMessagePlayerProps) {
  const { formatMessage } = useAppIntl();
  const { resolved, failed, onError, fallbackProps } = useMediaWithFallback({ url, mime, encryption, fallbacks });
  const src = resolved.status === 'ready' ? resolved.src : undefined;
  const [audio, setAudio] = useState<HTMLAudioElement | null>(null);
  const [hasPlayed, setHasPlayed] = useState(false);
  /** The user has pressed play before the source was ready. */
  const isWanted = useRef(false);
  const isPlaying = useIsPlaying(audio);
  const time = useCurrentTime(audio);
  const length = useMediaLength(audio, Number(declared.duration) || 0);

  const sent = parseWaveform(declared.waveform);
  // Remote files aren't downloaded just to compute their waveform.
  const isHere = src?.startsWith('blob:') || hasPlayed;
  const decoded = useAudioWaveform(url, sent.length === 0 && isHere ? src : undefined);

  const play = () => {
    isWanted.current = true;
    if (!audio) return;
    audio.play().then(
      () => (isWanted.current = false),
      (error: unknown) => {
        // Tries the next source, which this browser may support.
        if (error instanceof DOMException && error.name === 'NotSupportedError') onError();
        else isWanted.current = false;
      },
    );
  };
  const playWanted = useEffectEvent(play);
  const elementNow = useEffectEvent(() => audio);
  useEffect(() => registerAudioPlayer({ element: () => elementNow(), play: () => playWanted() }), []);
  useEffect(() => {
    if (audio && isWanted.current) playWanted();
  }, [audio]);

  if (failed) {
    return (
      <div className={cn('my-1 flex items-center', declared.waveform ? 'h-13.5' : 'h-24.5')}>
        <MediaFallback kind="audio" {...fallbackProps} />
      </div>
    );
  }

  const controls = (
    // With large text, the waveform wraps to its own line.
    <div className="@container">
      <div className="flex items-center gap-2 @max-[12rem]:flex-wrap">
        <IconButton
          label={formatMessage(isPlaying ? MESSAGES.pause : MESSAGES.play)}
          className="size-9! max-w-none! rounded-full! bg-primary! text-primary-foreground!"
          onClick={() => (isPlaying ? audio?.pause() : play())}
        >
          {isPlaying ? (
            <Pause className="size-4 fill-current" />
          ) : (
            <Play className="size-4 translate-x-px fill-current" />
          )}
        </IconButton>
        <Waveform
          bars={resampleWaveform(sent.length > 0 ? sent : (decoded ?? []))}
          time={time}
          length={length}
          onSeek={(seconds) => audio && length > 0 && seekTo(audio, seconds)}
        />
        <span className="num min-w-8 text-end text-xs text-muted-foreground @max-[12rem]:ms-auto">
          {formatDuration(isPlaying || time > 0 ? time : length)}
        </span>
        <TaskButton
          label={formatMessage(MEDIA_ACTION_MESSAGES.download, { noun: 'audio' })}
          icon={Download}
          className="size-8!"
          disabled={!src}
          task={async () => (src ? saveMedia('audio', src, { url, mime }) : undefined)}
        />
      </div>
    </div>
  );
  return (
    // eslint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- it only keeps presses to itself
    <div
      className="@container/player my-1 w-96 max-w-full rounded-lg border border-line bg-wash p-2 whitespace-normal select-none"
      onClick={(event) => event.stopPropagation()}
    >
      {src && (
        // eslint-disable-next-line jsx-a11y/media-has-caption -- people send sounds without subtitles
        <audio
          key={src}
          ref={setAudio}
          src={src}
          preload="metadata"
          onError={onError}
          onPlay={({ currentTarget }) => {
            setHasPlayed(true);
            pauseOtherAudio(currentTarget);
          }}
          onEnded={({ currentTarget }) => playNextAudio(currentTarget)}
        />
      )}
      {declared.waveform ? (
        controls
      ) : (
        <AudioFile
          url={url}
          src={src}
          name={declared.name}
          details={[fileTypeLabel(declared.name ?? '', mime), formatByteSize(declared.size)]}
        >
          {controls}
        </AudioFile>
      )}
    </div>
  );
}

interface AudioFileProps {
  readonly url: string;
  readonly src: string | undefined;
  readonly name: string | undefined;
  readonly details: readonly (string | undefined)[];
  /** The player's controls. */
  readonly children: ReactNode;
}

/** An audio file with its name. Title and cover are shown when its metadata has loaded, without moving the layout. */
function AudioFile({ url, src, name, details, children }: AudioFileProps) {
  const { formatMessage } = useAppIntl();
  const { title, artist, album, year, coverUrl } = useAudioTags(url, src) ?? {};
  const from = [artist, album, year].filter(Boolean);
  return (
    <div className="flex items-center gap-3">
      <AudioCoverArt src={coverUrl} />
      <div className="min-w-0 flex-1">
        <div className="truncate text-ui font-medium">{title || name || formatMessage(MESSAGES.audio)}</div>
        <div className="h-4.5 truncate text-xs/4.5 text-muted-foreground">
          {(from.length > 0 ? from : details.filter(Boolean)).join(' · ')}
        </div>
        {children}
      </div>
    </div>
  );
}

function AudioCoverArt({ src }: { readonly src: string | undefined }) {
  const [broken, setBroken] = useState<string>();
  return (
    <span className="grid size-20 flex-none place-items-center overflow-hidden rounded-md bg-wash-2 text-muted-foreground @max-[15rem]/player:hidden">
      {src && src !== broken ? (
        <PlainImage src={src} alt="" className="size-full object-cover" onError={() => setBroken(src)} />
      ) : (
        <Music aria-hidden className="size-6" />
      )}
    </span>
  );
}

interface WaveformProps {
  /** From 0 to 100. */
  readonly bars: readonly number[];
  /** Both in seconds. */
  readonly time: number;
  readonly length: number;
  readonly onSeek: (seconds: number) => void;
}

/** The waveform with the playback position. Pressing it or using the arrow keys seeks. */
function Waveform({ bars, time, length, onSeek }: WaveformProps) {
  const { formatMessage } = useAppIntl();
  const played = length > 0 ? time / length : 0;
  const seekByKey = (event: KeyboardEvent) => {
    const step = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    onSeek(Math.min(length, Math.max(0, time + step * KEY_STEP_SECS)));
  };
  const seekByPress = ({ currentTarget, clientX }: MouseEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect();
    onSeek(Math.min(1, Math.max(0, (clientX - left) / width)) * length);
  };
  return (
    <div
      role="slider"
      tabIndex={0}
      aria-label={formatMessage(MESSAGES.seek)}
      aria-valuemin={0}
      aria-valuemax={Math.round(length)}
      aria-valuenow={Math.round(time)}
      aria-valuetext={`${formatDuration(time)} / ${formatDuration(length)}`}
      className="flex h-8 min-w-0 flex-1 cursor-pointer items-center justify-between gap-px @max-[12rem]:order-last @max-[12rem]:basis-full"
      onClick={seekByPress}
      onKeyDown={seekByKey}
    >
      {bars.map((value, index) => (
        <span
          key={index}
          className={cn(
            'min-w-px flex-[0_1_3px] rounded-full forced-color-adjust-none',
            time > 0 && index / bars.length <= played
              ? 'bg-(--ink-primary) forced-colors:bg-[Highlight]'
              : 'bg-(--line-field) forced-colors:bg-[CanvasText]',
          )}
          style={{ height: MIN_BAR_PX + Math.min(1, Math.max(0, value / 100)) * BAR_RANGE_PX }}
        />
      ))}
    </div>
  );
}
