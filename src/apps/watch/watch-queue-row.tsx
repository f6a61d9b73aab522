import { ArrowDown, ArrowUp, ListVideo, Play, Video, X } from 'lucide-react';
import { parsePubkey } from '#src/core/contracts/ids.ts';
import { useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SERVICES } from '#src/chat/render/link-cards/services.ts';
import { useLinkPreview } from '#src/chat/render/link-cards/use-rich-embed.ts';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { playableOf, watchItemTitle } from './watch-links.ts';
import type { WatchItem } from './watch-state.ts';

const MESSAGES = messageDescriptorMap({
  playlist: { id: 'watchalong.playlist', defaultMessage: 'Playlist' },
  video: { id: 'watchalong.video', defaultMessage: 'Video' },
  nowPlaying: { id: 'watchalong.nowPlaying', defaultMessage: 'Now playing' },
  addedBy: { id: 'watchalong.addedBy', defaultMessage: 'Added by {name}' },
  play: { id: 'watchalong.play', defaultMessage: 'Play {title}' },
  moveUp: { id: 'watchalong.moveUp', defaultMessage: 'Move up' },
  moveDown: { id: 'watchalong.moveDown', defaultMessage: 'Move down' },
  remove: { id: 'watchalong.removeFromQueue', defaultMessage: 'Remove from queue' },
});

interface WatchQueueRowProps {
  readonly item: WatchItem;
  readonly isCurrent: boolean;
  readonly canUp: boolean;
  readonly canDown: boolean;
  readonly onPlay: () => void;
  readonly onUp: () => void;
  readonly onDown: () => void;
  readonly onRemove: () => void;
}

export function WatchQueueRow({ item, isCurrent, ...props }: WatchQueueRowProps) {
  const { formatMessage } = useAppIntl();
  const { author, isPlaylist, picture, title = formatMessage(MESSAGES.video) } = useItemPreview(item);
  const name = isPlaylist ? formatMessage(MESSAGES.playlist) : title;
  const addedBy = parsePubkey(item.addedBy ?? '');
  const subtitle = isCurrent
    ? formatMessage(MESSAGES.nowPlaying)
    : addedBy
      ? formatMessage(MESSAGES.addedBy, { name: <UserName key="name" pubkey={addedBy} /> })
      : author;
  const Icon = isPlaylist ? ListVideo : Video;
  const buttonClasses = 'opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100 touch:opacity-100';
  return (
    <div className={cn('group/row flex items-center rounded-sm pe-1 hover:bg-wash', isCurrent && 'bg-wash-2')}>
      <div className="relative flex min-w-0 flex-1 items-center gap-3 p-1">
        <span className="relative grid h-10 w-16 flex-none place-items-center overflow-hidden rounded-sm bg-wash text-muted-foreground">
          {picture && !isPlaylist ? (
            <PlainImage src={picture} alt="" loading="lazy" className="absolute inset-0 size-full object-cover" />
          ) : (
            !isCurrent && <Icon aria-hidden className="size-5" />
          )}
          {isCurrent && (
            <span className="absolute inset-0 grid place-items-center bg-black/50 text-white">
              <Play aria-hidden className="size-4 fill-current" />
            </span>
          )}
        </span>
        <div className="min-w-0">
          {/* The whole area acts as the button. */}
          <button
            type="button"
            aria-label={formatMessage(MESSAGES.play, { title: name })}
            aria-current={isCurrent || undefined}
            className={cn(
              'block max-w-full truncate text-start after:absolute after:inset-0',
              isCurrent && 'font-semibold',
            )}
            onClick={props.onPlay}
          >
            {name}
          </button>
          <span className="block truncate text-sm text-muted-foreground">{subtitle}</span>
        </div>
      </div>
      <IconButton
        label={formatMessage(MESSAGES.moveUp)}
        aria-disabled={!props.canUp}
        className={buttonClasses}
        onClick={props.onUp}
      >
        <ArrowUp />
      </IconButton>
      <IconButton
        label={formatMessage(MESSAGES.moveDown)}
        aria-disabled={!props.canDown}
        className={buttonClasses}
        onClick={props.onDown}
      >
        <ArrowDown />
      </IconButton>
      <IconButton label={formatMessage(MESSAGES.remove)} className={buttonClasses} onClick={props.onRemove}>
        <X />
      </IconButton>
    </div>
  );
}

function useItemPreview(item: WatchItem) {
  const playable = playableOf(item);
  const ids = playable?.kind === 'youtube' ? playable : undefined;
  const isPlaylist = ids?.playlistId !== undefined;
  const { short, site } = SERVICES.youtube;
  const page = ids?.videoId && !isPlaylist ? `https://www.${site}/watch?v=${ids.videoId}` : '';
  const { data } = useLinkPreview(page);
  const ownTitle = ids?.videoId ? `${short}/${ids.videoId}` : item.url && watchItemTitle(item.url);
  return {
    isPlaylist,
    title: data?.title || ownTitle,
    author: data?.author_name,
    picture: useProxiedMediaUrl(sanitizeMediaUrl(data?.thumbnail_url)),
  };
}
