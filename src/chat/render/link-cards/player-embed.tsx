import { ExternalLink, Play } from 'lucide-react';
import { useState, type MouseEvent, type ReactNode } from 'react';
import { isIos } from '#src/core/config/platform.ts';
import { useMediaPauseCount } from '#src/core/media/media-pause.ts';
import { isNativeYouTubeAvailable, openYouTubeNative } from '#src/core/native/ios-youtube.ts';
import { displayHost, sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsSiteHeld } from '#src/media/hold/use-media-hold.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { QUOTE_SKIP } from '#src/chat/timeline/dom-attributes.ts';
import { cardPlace, rememberCardHeight } from '../quotes/card-place.ts';
import { PlainLink } from '../content/links/plain-link.tsx';
import { LoadPreviewsButton } from '../content/pictures/held-media-placeholder.tsx';
import type { MediaView } from '../content/token-view.ts';
import { GifEmbed, GifPageEmbed, VideoApiEmbed } from './film-embeds.tsx';
import { openYouTubePage } from './open-youtube-page.ts';
import { PostFrame } from './outside-frames.tsx';
import type { PlayerLink } from './players.ts';
import { RichLinkCard, SiteName } from './rich-link-card.tsx';
import { SERVICES } from './services.ts';
import { useLinkPreview } from './use-rich-embed.ts';

const MESSAGES = messageDescriptorMap({
  playVideo: { id: 'linkEmbed.playVideo', defaultMessage: 'Play video' },
  openOnYoutube: { id: 'linkEmbed.openOnYoutube', defaultMessage: 'Open on YouTube' },
  openOutside: { id: 'linkEmbed.openVideoOnYoutube', defaultMessage: 'Open video on YouTube' },
  youtube: { id: 'linkEmbed.youtubeVideo', defaultMessage: 'YouTube video' },
  odysee: { id: 'linkEmbed.odyseeVideo', defaultMessage: 'Odysee video' },
  streamable: { id: 'linkEmbed.streamableVideo', defaultMessage: 'Streamable video' },
  open: { id: 'linkEmbed.open', defaultMessage: 'Open' },
});

const PLAYER_RIGHTS = 'autoplay; fullscreen; picture-in-picture';
const SPOTIFY_RIGHTS = `${PLAYER_RIGHTS}; clipboard-write; encrypted-media`;
const YOUTUBE_RIGHTS =
  'accelerometer; autoplay; clipboard-write; encrypted-media; gyroscope; picture-in-picture; web-share';
const SANDBOX = 'allow-scripts allow-same-origin allow-popups';

interface PlayerEmbedProps {
  readonly url: string;
  readonly link: PlayerLink;
  readonly media: MediaView;
}

/** A video or music player of another site, in its own iframe. It stops when all media is paused. */
export function PlayerEmbed({ url, link, media }: PlayerEmbedProps) {
  const isHeld = useIsSiteHeld(siteOf(link), media.messageId);
  const { isLoading } = useLinkPreview(isHeld || !HAS_BAR.has(link.type) ? '' : url);
  return (
    // eslint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- it only keeps clicks to itself
    <div
      ref={rememberCardHeight(url)}
      {...{ [QUOTE_SKIP]: '' }}
      className="my-1 w-full max-w-md whitespace-normal"
      // The title comes last.
      style={isLoading ? cardPlace(url).style : undefined}
      onClick={keepInside}
    >
      {isHeld && link.type !== 'youtube' ? (
        <div>
          <PlainLink url={url} />
        </div>
      ) : (
        <>
          {drawPlayer(url, link, media, isHeld)}
          {HAS_BAR.has(link.type) && (
            <LinkProviderBar url={url} isHeld={isHeld} isAnySite={link.type === 'video-api'} />
          )}
        </>
      )}
      {isHeld && <LoadPreviewsButton onLoad={media.reveal} />}
    </div>
  );
}

/** The host that the browser contacts as soon as the player is shown, which reveals the user's IP address. */
function siteOf(link: PlayerLink): string | undefined {
  switch (link.type) {
    case 'youtube':
      return SERVICES.youtube.pictures;
    case 'tweet':
      return SERVICES.twitter.frame;
    case 'instagram':
      return SERVICES.instagram.frame;
    case 'spotify':
    case 'streamable':
    case 'odysee':
      return link.frame;
    case 'gif':
    case 'gif-page':
    case 'video-api':
      return undefined;
  }
}

/** Players that don't show a title themselves. */
const HAS_BAR: ReadonlySet<PlayerLink['type']> = new Set(['youtube', 'video-api', 'streamable', 'odysee']);

function drawPlayer(url: string, link: PlayerLink, media: MediaView, isHeld: boolean): ReactNode {
  switch (link.type) {
    case 'youtube':
      return <YouTubeEmbed {...link} hasPoster={!isHeld} />;
    case 'tweet':
    case 'instagram':
      return <PostFrame {...link} fallback={<PlainLink url={url} />} />;
    case 'gif':
      return <GifEmbed src={link.src} media={media} />;
    case 'gif-page':
      return <GifPageEmbed url={url} media={media} fallback={<RichLinkCard url={url} media={media} />} />;
    case 'video-api':
      return <VideoApiEmbed api={link.api} url={url} media={media} />;
    case 'spotify':
    case 'streamable':
    case 'odysee':
      return <PlayerFrame {...link} />;
  }
}

const keepInside = (event: MouseEvent): void => event.stopPropagation();

function PlayerFrame({ type, frame, isTrack }: Extract<PlayerLink, { readonly frame: string }>) {
  const { formatMessage } = useAppIntl();
  const pauses = useMediaPauseCount();
  const isMusic = type === 'spotify';
  return (
    <iframe
      key={pauses}
      src={frame}
      title={isMusic ? 'Spotify' : formatMessage(MESSAGES[type])}
      loading="lazy"
      allow={isMusic ? SPOTIFY_RIGHTS : PLAYER_RIGHTS}
      sandbox={`${SANDBOX} ${isMusic ? 'allow-forms' : 'allow-presentation'}`}
      className={cn('block w-full rounded-lg bg-wash', isMusic ? (isTrack ? 'h-38' : 'h-88') : 'aspect-video')}
    />
  );
}

interface YouTubeEmbedProps extends Extract<PlayerLink, { readonly type: 'youtube' }> {
  readonly hasPoster: boolean;
}

/** Until the user presses play, only a still image is loaded from the site. */
function YouTubeEmbed({ hasPoster, videoId, start: from }: YouTubeEmbedProps) {
  const { formatMessage } = useAppIntl();
  const pauses = useMediaPauseCount();
  /** The pause count when playback started: it stops when the count changes. */
  const [startedAt, setStartedAt] = useState<number>();
  const [isOpenedOutside, setIsOpenedOutside] = useState(false);
  const { frame } = SERVICES.youtube;
  const start = async () => {
    if (!isIos()) return setStartedAt(pauses);
    // The iOS shell can't play it in the page: uses the shell's native player, or opens the site.
    const hasPlayer = !isOpenedOutside && isNativeYouTubeAvailable();
    if (!hasPlayer) openYouTubePage({ videoId, startSeconds: from });
    else if (!(await openYouTubeNative({ videoId, startSeconds: from }))) setIsOpenedOutside(true);
  };
  if (startedAt === pauses) {
    return (
      <iframe
        src={`${frame}/embed/${videoId}?autoplay=1${from ? `&start=${from}` : ''}`}
        title={formatMessage(MESSAGES.youtube)}
        referrerPolicy="strict-origin-when-cross-origin"
        allow={YOUTUBE_RIGHTS}
        allowFullScreen
        sandbox={`${SANDBOX} allow-presentation`}
        className="block aspect-video w-full rounded-lg bg-black"
      />
    );
  }
  return (
    <button
      type="button"
      aria-label={formatMessage(isOpenedOutside ? MESSAGES.openOutside : MESSAGES.playVideo)}
      className="relative grid aspect-video w-full place-items-center overflow-hidden rounded-lg bg-wash -outline-offset-2"
      onClick={() => void start()}
    >
      {hasPoster && <YouTubePoster key={videoId} videoId={videoId} />}
      {isOpenedOutside ? (
        <span className="relative rounded-md bg-black/70 px-3 py-2 font-semibold text-white">
          {formatMessage(MESSAGES.openOnYoutube)}
        </span>
      ) : (
        <span className="relative grid size-14 place-items-center rounded-full bg-black/70 text-white">
          <Play aria-hidden className="size-6 fill-current" />
        </span>
      )}
    </button>
  );
}

const POSTERS = ['sddefault', 'hqdefault'];
/** The size of the service's placeholder for a missing poster. */
const MISSING_POSTER = { width: 120, height: 90 };

function YouTubePoster({ videoId }: { readonly videoId: string }) {
  const [attempt, setAttempt] = useState(0);
  const name = POSTERS[attempt];
  if (!name) return null;
  const tryNext = () => setAttempt(attempt + 1);
  return (
    <img
      key={name}
      src={`${SERVICES.youtube.pictures}/vi/${videoId}/${name}.jpg`}
      alt=""
      loading="lazy"
      referrerPolicy="no-referrer"
      className="absolute inset-0 size-full object-cover"
      onError={tryNext}
      onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => {
        if (naturalWidth <= MISSING_POSTER.width && naturalHeight <= MISSING_POSTER.height) tryNext();
      }}
    />
  );
}

interface LinkProviderBarProps {
  readonly url: string;
  /** The title isn't requested from the site. */
  readonly isHeld: boolean;
  /** Anybody can run such a site, under any name. */
  readonly isAnySite: boolean;
}

function LinkProviderBar({ isAnySite, isHeld, url }: LinkProviderBarProps) {
  const { formatMessage } = useAppIntl();
  const { data } = useLinkPreview(isHeld ? '' : url);
  const host = displayHost(url);
  return (
    <div className="mt-1 text-sm">
      <div className="flex items-center justify-between gap-2 text-muted-foreground">
        <SiteName host={isAnySite ? host : undefined} name={data?.provider_name ?? host} />
        <a
          href={sanitizeUrl(url)}
          target="_blank"
          rel="noopener noreferrer"
          className="flex flex-none items-center gap-1 hover:text-foreground hover:underline touch:min-h-8"
        >
          {formatMessage(MESSAGES.open)}
          <ExternalLink aria-hidden className="size-3.5 stroke-2" />
        </a>
      </div>
      {data?.title && <div className="line-clamp-2 font-medium wrap-anywhere">{data.title}</div>}
    </div>
  );
}
