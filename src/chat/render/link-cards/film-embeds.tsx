// Videos and GIFs on other sites that the app's own player can show.
import { ExternalLink, Play } from 'lucide-react';
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { displayHost, sanitizeMediaUrl, sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { VideoPlayer } from '#src/media/video/video-player.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { HeldMediaPlaceholder } from '../content/pictures/held-media-placeholder.tsx';
import type { MediaView } from '../content/token-view.ts';
import { CardPicture } from './card-picture.tsx';
import { tenorVideoUrl } from './gif-links.ts';
import { useLinkPreview } from './use-rich-embed.ts';
import { pickVideoFile, type VideoFile } from './video-api.ts';

const MESSAGES = messageDescriptorMap({
  playFrom: { id: 'linkEmbed.playVideoFrom', defaultMessage: 'Play video from {domain}' },
  openOn: { id: 'linkEmbed.openOnSite', defaultMessage: 'Open on {domain}' },
});
const ANSWER_TIMEOUT_MS = 4_000;

interface GifEmbedProps {
  readonly src: string;
  readonly media: MediaView;
  readonly dim?: string | undefined;
  readonly alt?: string | undefined;
}

export function GifEmbed({ src, media, dim, alt }: GifEmbedProps) {
  const host = media.holdReason(src);
  if (host === undefined) return <VideoPlayer gif src={src} dim={dim} alt={alt} />;
  return <HeldMediaPlaceholder kind="gif" host={host} blocked={media.isAuthorBlocked} onLoad={media.reveal} />;
}

interface GifPageEmbedProps extends Pick<GifEmbedProps, 'media'> {
  readonly url: string;
  /** Shown if the page's video can't be found. */
  readonly fallback: ReactNode;
}

export function GifPageEmbed({ url, media, fallback }: GifPageEmbedProps) {
  const { data, isLoading } = useLinkPreview(url);
  if (isLoading) return <Skeleton className="my-1 h-32 w-48 rounded-lg" />;
  const src = tenorVideoUrl(data?.thumbnail_url);
  if (!src) return fallback;
  return (
    <GifEmbed src={src} media={media} dim={dimOf(data?.thumbnail_width, data?.thumbnail_height)} alt={data?.title} />
  );
}

const dimOf = (width: number | undefined, height: number | undefined): string | undefined =>
  width && height ? `${width}x${height}` : undefined;

interface VideoApiEmbedProps extends Pick<GifEmbedProps, 'media'> {
  readonly url: string;
  /** The API URL that lists the video's files. */
  readonly api: string;
}

/** The site isn't contacted until the user starts the video. */
export function VideoApiEmbed({ api, url, media }: VideoApiEmbedProps) {
  const { formatMessage } = useAppIntl();
  const { data } = useLinkPreview(url);
  const [state, setState] = useState<'idle' | 'loading' | 'failed' | VideoFile>('idle');
  const thumbnail = sanitizeMediaUrl(data?.thumbnail_url);
  const poster = thumbnail && media.holdReason(thumbnail) === undefined ? thumbnail : undefined;
  const shownPoster = useProxiedMediaUrl(poster);
  const domain = displayHost(url);
  if (typeof state === 'object') return <StartedFilm file={state} poster={poster} title={data?.title} />;

  const start = async () => {
    setState('loading');
    const file = await fetchVideoFile(api);
    if (!file) window.open(sanitizeUrl(url), '_blank', 'noopener,noreferrer');
    setState(file ?? 'failed');
  };
  return (
    <div className="relative grid aspect-video w-full place-items-center overflow-hidden rounded-lg bg-wash">
      {shownPoster && (
        <CardPicture src={shownPoster} alt="" loading="lazy" className="absolute inset-0 size-full object-cover" />
      )}
      {state === 'failed' ? (
        <a
          href={sanitizeUrl(url)}
          target="_blank"
          rel="noopener noreferrer"
          className="absolute inset-0 flex items-center justify-center gap-2 bg-black/60 font-semibold text-white"
        >
          {formatMessage(MESSAGES.openOn, { domain })}
          <ExternalLink aria-hidden className="size-4 stroke-2" />
        </a>
      ) : (
        <button
          type="button"
          aria-label={formatMessage(MESSAGES.playFrom, { domain })}
          disabled={state === 'loading'}
          className="relative grid size-14 place-items-center rounded-full bg-black/70 text-white"
          onClick={() => void start()}
        >
          {state === 'loading' ? <Spinner className="size-6" /> : <Play aria-hidden className="size-6 fill-current" />}
        </button>
      )}
    </div>
  );
}

async function fetchVideoFile(api: string): Promise<VideoFile | undefined> {
  try {
    const response = await fetch(api, {
      headers: { Accept: 'application/json' },
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
      signal: AbortSignal.timeout(ANSWER_TIMEOUT_MS),
    });
    return response.ok ? pickVideoFile(await response.json()) : undefined;
  } catch {
    return undefined; // The page is opened instead.
  }
}

interface StartedFilmProps {
  readonly file: VideoFile;
  readonly poster: string | undefined;
  readonly title: string | undefined;
}

function StartedFilm({ file: { dim, fileUrl }, poster, title }: StartedFilmProps) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const video = place.current?.querySelector('video');
    video?.play().catch((error: unknown) => {
      if (!(error instanceof DOMException && error.name === 'NotAllowedError')) return;
      // Some browsers only allow muted videos to start automatically.
      video.muted = true;
      video.play().catch(() => {}); // The player has a play button.
    });
  }, []);
  return (
    <div ref={place}>
      <VideoPlayer src={fileUrl} poster={poster} dim={dim} title={title} />
    </div>
  );
}
