import { useQuery } from '@tanstack/react-query';
import { Check, Play } from 'lucide-react';
import { memo, useEffect, useRef, useState } from 'react';
import { formatDuration } from '#src/core/time-format.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { galleryThumbnailUrl, type GalleryItem } from '#src/media/device/device-gallery.ts';
import { useLongPress } from '#src/media/menu/use-long-press.ts';
import { whenNear } from '#src/media/pictures/when-near.ts';
import { cn } from '#src/shell/ui/cn.ts';

const galleryThumbnailKey = (id: string, modified: number) => ['gallery-thumbnail', id, modified] as const;

export const SELECT_MESSAGES = messageDescriptorMap({
  select: { id: 'attachSheet.select', defaultMessage: 'Select' },
  deselect: { id: 'attachSheet.deselect', defaultMessage: 'Deselect' },
});
const MESSAGES = messageDescriptorMap({
  tileLabel: { id: 'attachSheet.tileLabel', defaultMessage: '{video, select, true {Video} other {Photo}}' },
  tileLabelNamed: {
    id: 'attachSheet.tileLabelNamed',
    defaultMessage: '{video, select, true {Video {name}} other {Photo {name}}}',
  },
});

const NEAR_PX = 400;
/** The badge has no room for larger numbers. */
const MAX_ORDER = 99;

interface GalleryTileProps {
  readonly item: GalleryItem;
  /** The item's position in the selection. */
  readonly order: number | undefined;
  readonly onToggle: (item: GalleryItem) => void;
  readonly onPreview: (item: GalleryItem) => void;
}

export const GalleryTile = memo(function GalleryTile({ item, order, onToggle, onPreview }: GalleryTileProps) {
  const { formatMessage } = useAppIntl();
  const tile = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  useEffect(() => (tile.current ? whenNear(tile.current, NEAR_PX, () => setNear(true)) : undefined), []);
  const { data: thumbnail } = useQuery({
    queryKey: galleryThumbnailKey(item.id, item.modified),
    queryFn: () => galleryThumbnailUrl(item),
    enabled: isNear,
    staleTime: Infinity,
    retry: false,
  });
  const longPress = useLongPress(() => onPreview(item), { allowInteractive: true });
  const { duration, name, video } = item;
  const isSelected = order !== undefined;
  const label = name ? MESSAGES.tileLabelNamed : MESSAGES.tileLabel;
  return (
    <div ref={tile} className="relative aspect-square bg-wash-2">
      <button
        type="button"
        aria-label={formatMessage(label, { video: String(video), name: name ?? '' })}
        aria-pressed={isSelected}
        className="block size-full"
        {...longPress}
        onClick={() => (video ? onToggle(item) : onPreview(item))}
      >
        {thumbnail && (
          <img
            src={thumbnail}
            alt=""
            decoding="async"
            draggable={false}
            className={cn(
              'size-full object-cover transition-transform',
              isSelected && 'scale-90 overflow-hidden rounded-md',
            )}
          />
        )}
        {video && (
          <span className="num absolute bottom-1 left-1 flex items-center gap-1 rounded-full bg-black/60 px-1.5 text-2xs text-white">
            <Play className="size-2.5 fill-current" />
            {duration > 0 && formatDuration(duration / 1000)}
          </span>
        )}
      </button>
      <button
        type="button"
        aria-label={`${formatMessage(SELECT_MESSAGES.select)}: ${name ?? item.id}`}
        aria-pressed={isSelected}
        className="absolute top-0 right-0 flex size-11 justify-end p-1.5"
        onClick={() => onToggle(item)}
      >
        <SelectionBadge order={order} />
      </button>
    </div>
  );
});

interface SelectionBadgeProps {
  readonly order: number | undefined;
  readonly className?: string;
}

export const SelectionBadge = ({ order, className = 'size-6' }: SelectionBadgeProps) => (
  <span
    aria-hidden
    className={cn(
      'num grid place-items-center rounded-full border-2 text-2xs font-semibold',
      order === undefined ? 'border-white bg-black/25' : 'border-primary bg-primary text-primary-foreground',
      className,
    )}
  >
    {order !== undefined && (order > MAX_ORDER ? <Check className="size-3.5 stroke-3" /> : order)}
  </span>
);
