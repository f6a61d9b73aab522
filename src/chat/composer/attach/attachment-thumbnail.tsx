import { FileText, ImageOff, Music, Play } from 'lucide-react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useMediaWithFallback } from '#src/media/sources/use-media-with-fallback.ts';
import { Spinner } from '#src/shell/ui/spinner.tsx';
import { entryOf } from './attachment-entries.ts';
import type { Attachment } from './types.ts';

const ATTACHMENT = messageDescriptor({ id: 'attachmentTray.attachmentLower', defaultMessage: 'attachment' });

/** What is in a file, as far as a small square can show it. */
export function AttachmentThumbnail({ item }: { readonly item: Attachment }) {
  const mime = entryOf(item.entries, 'm') ?? '';
  if (mime.startsWith('image/')) return <AttachmentImage item={item} />;
  if (item.icon) {
    return (
      <span className="relative grid size-full place-items-center bg-black">
        <img src={item.icon} alt="" className="absolute inset-0 size-full object-cover" />
        <span className="relative grid size-8 place-items-center rounded-full bg-black/60 text-white">
          <Play aria-hidden className="size-4 fill-current" />
        </span>
      </span>
    );
  }
  const Icon = mime.startsWith('video/') ? Play : mime.startsWith('audio/') ? Music : FileText;
  return (
    <span className="flex size-full flex-col items-center justify-center gap-1 p-1.5">
      <Icon aria-hidden className="size-5 flex-none" />
      <span className="line-clamp-2 text-2xs wrap-anywhere">{item.label}</span>
    </span>
  );
}

function AttachmentImage({ item }: { readonly item: Attachment }) {
  const { formatMessage } = useAppIntl();
  const { failed, onError, resolved } = useMediaWithFallback({
    url: item.url,
    encryption: item.encryption,
    mime: entryOf(item.entries, 'm'),
  });
  if (failed || resolved.status !== 'ready') {
    return (
      <span className="grid size-full place-items-center">
        {failed || resolved.status === 'error' ? (
          <ImageOff aria-hidden className="size-5" />
        ) : (
          <Spinner className="size-5" />
        )}
      </span>
    );
  }
  const alt = entryOf(item.entries, 'alt') ?? formatMessage(ATTACHMENT);
  return <img src={resolved.src} alt={alt} onError={onError} className="size-full object-cover" />;
}
