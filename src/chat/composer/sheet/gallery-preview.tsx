import { X } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { galleryItemUrl, type GalleryItem } from '#src/media/device/device-gallery.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { SELECT_MESSAGES, SelectionBadge } from './gallery-tile.tsx';

const CLOSE = messageDescriptor({ id: 'attachSheet.closePreview', defaultMessage: 'Close preview' });

export interface GalleryPreviewProps {
  readonly item: GalleryItem;
  readonly order: number | undefined;
  readonly onToggle: (item: GalleryItem) => void;
  readonly onClose: () => void;
}

/** Shows one photo or video over the whole sheet. */
export function GalleryPreview({ item, order, onToggle, onClose }: GalleryPreviewProps) {
  const { formatMessage } = useAppIntl();
  const isSelected = order !== undefined;
  const url = galleryItemUrl(item);
  const classes = 'm-auto min-h-0 max-h-full max-w-full object-contain';
  return (
    <div data-sheet-no-drag="" className="absolute inset-0 z-10 flex flex-col bg-black text-white">
      <div className="flex justify-between p-2">
        <IconButton label={formatMessage(CLOSE)} onClick={onClose} className="text-inherit">
          <X />
        </IconButton>
        <IconButton
          label={formatMessage(isSelected ? SELECT_MESSAGES.deselect : SELECT_MESSAGES.select)}
          onClick={() => onToggle(item)}
        >
          <SelectionBadge order={order} className="size-7" />
        </IconButton>
      </div>
      <div className="flex min-h-0 flex-1">
        {item.video ? (
          // oxlint-disable-next-line jsx-a11y/media-has-caption -- it is the person's own
          <video src={url} controls autoPlay playsInline className={classes} />
        ) : (
          <img src={url} alt={item.name ?? ''} className={classes} />
        )}
      </div>
      <div className="grid p-4 pb-[calc(env(safe-area-inset-bottom)+1rem)]">
        <Button
          variant={isSelected ? 'secondary' : 'primary'}
          className={isSelected ? 'bg-white/15' : ''}
          onClick={() => {
            if (!isSelected) onToggle(item);
            onClose();
          }}
        >
          {formatMessage(isSelected ? COMMON_MESSAGES.done : SELECT_MESSAGES.select)}
        </Button>
      </div>
    </div>
  );
}
