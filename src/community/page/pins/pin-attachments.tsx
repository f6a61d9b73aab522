import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { FileAttachmentCard } from '#src/media/files/file-attachment-card.tsx';
import { useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { ContentImage } from '#src/chat/render/content/pictures/content-image.tsx';
import { isImageAttachment, messageAttachments } from '#src/community/admin/messages/message-attachments.ts';
import type { ShownPin } from './proof/channel-pins.ts';

const MORE = messageDescriptor({ id: 'pinAttachments.more', defaultMessage: '+{count} more' });
const MAX_SHOWN = 4;

export interface PinAttachmentsProps {
  readonly pin: ShownPin;
  /** Index among the pin's images. */
  readonly onOpenImage: (index: number) => void;
}

/** Thumbnails of the first files of a pinned message. */
export function PinAttachments({ onOpenImage, pin }: PinAttachmentsProps) {
  const { formatMessage } = useAppIntl();
  const isHeld = useMediaHostHold(pin.author, pin.rumorId);
  const attachments = messageAttachments(pin.content, pin.tags);
  if (attachments.length === 0) return null;
  const shown = attachments.slice(0, MAX_SHOWN);
  const images = shown.filter(isImageAttachment);
  return (
    <div className="flex flex-wrap items-center gap-2 pt-1">
      {shown.map((file) => {
        const { encryption, fallbacks, mime, name, size, thumbnail, url } = file;
        const isPicture =
          images.includes(file) && ![url, thumbnail, ...(fallbacks ?? [])].some((at) => at && isHeld(at));
        return isPicture ? (
          <span key={url} className="w-20 flex-none overflow-hidden rounded-lg">
            <ContentImage
              isTile
              image={{ ...file, thumb: thumbnail }}
              onOpen={() => onOpenImage(images.indexOf(file))}
            />
          </span>
        ) : (
          <FileAttachmentCard
            key={url}
            compact
            {...{ encryption, fallbacks, mime, name, url }}
            size={size ? Number(size) : undefined}
          />
        );
      })}
      {attachments.length > shown.length && (
        <span className="text-sm text-muted-foreground">
          {formatMessage(MORE, { count: attachments.length - shown.length })}
        </span>
      )}
    </div>
  );
}
