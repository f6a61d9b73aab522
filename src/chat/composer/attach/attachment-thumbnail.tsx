import { FileText, Gamepad2, ImageOff, Music, Play, type LucideIcon } from 'lucide-react';
import { isWebxdcMime } from '#src/core/media/file-types.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAudioTags } from '#src/media/audio/audio-details.ts';
import { useMediaWithFallback } from '#src/media/sources/use-media-with-fallback.ts';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';
import { entryOf } from './attachment-entries.ts';
import type { Attachment } from './types.ts';

const ATTACHMENT = messageDescriptor({ id: 'attachmentTray.attachmentLower', defaultMessage: 'attachment' });

/** A small square preview of a file. */
export function AttachmentThumbnail({ item }: { readonly item: Attachment }) {
  const mime = entryOf(item.entries, 'm') ?? '';
  if (mime.startsWith('image/')) {
    // Uses the small icon, because decoding a large image for a thumbnail would block the page. GIFs stay animated.
    return item.icon && mime !== 'image/gif' ? (
      <SmallPicture item={item} src={item.icon} />
    ) : (
      <StoredPicture item={item} />
    );
  }
  if (mime.startsWith('audio/')) return <SoundCover item={item} />;
  const isVideo = mime.startsWith('video/');
  const named = <NamedIcon icon={isVideo ? Play : isWebxdcMime(mime) ? Gamepad2 : FileText} name={item.label} />;
  const address = pictureAddress(item);
  if (!item.icon && !address) return named;
  const cover = 'absolute inset-0 size-full object-cover';
  return (
    <span className={cn('relative grid size-full place-items-center', isVideo && 'bg-black')}>
      {item.icon ? (
        <img src={item.icon} alt="" className={cover} />
      ) : (
        <FallbackImage src={address} alt="" className={cover} fallback={!isVideo && named} />
      )}
      {isVideo && (
        <span className="relative grid size-8 place-items-center rounded-full bg-black/60 text-white">
          <Play aria-hidden className="size-4 fill-current" />
        </span>
      )}
    </span>
  );
}

/** Games and files that were sent before have a preview URL. That of an encrypted file is encrypted, too. */
const pictureAddress = ({ encryption, entries }: Attachment): string | undefined =>
  encryption ? undefined : (entryOf(entries, 'image') ?? entryOf(entries, 'thumb'));

const NamedIcon = ({ icon: Icon, name }: { readonly icon: LucideIcon; readonly name: string }) => (
  <span className="flex size-full flex-col items-center justify-center gap-1 p-1.5 touch:pb-6">
    <Icon aria-hidden className="size-5 flex-none" />
    <span className="line-clamp-2 text-2xs wrap-anywhere">{name}</span>
  </span>
);

/** Shows the cover, title and artist from the audio file's metadata. */
function SoundCover({ item: { encryption, entries, label, url } }: { readonly item: Attachment }) {
  const { resolved } = useMediaWithFallback({ url, encryption, mime: entryOf(entries, 'm') });
  const tags = useAudioTags(url, resolved.status === 'ready' ? resolved.src : undefined);
  const title = tags?.title ?? label;
  if (!tags?.coverUrl) return <NamedIcon icon={Music} name={[title, tags?.artist].filter(Boolean).join(' · ')} />;
  return (
    <span className="relative block size-full">
      <PlainImage src={tags.coverUrl} alt="" className="size-full object-cover" />
      <span className="absolute inset-x-0 bottom-0 bg-linear-to-t from-black/80 px-1.5 pt-4 pb-1 text-2xs text-white">
        <span className="block truncate font-semibold">{title}</span>
        {tags.artist && <span className="block truncate">{tags.artist}</span>}
      </span>
    </span>
  );
}

function StoredPicture({ item }: { readonly item: Attachment }) {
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
  return <SmallPicture item={item} src={resolved.src} onError={onError} />;
}

interface SmallPictureProps {
  readonly item: Attachment;
  readonly src: string;
  readonly onError?: () => void;
}

function SmallPicture({ item, src, onError }: SmallPictureProps) {
  const { formatMessage } = useAppIntl();
  const alt = entryOf(item.entries, 'alt') ?? formatMessage(ATTACHMENT);
  return <PlainImage src={src} alt={alt} onError={onError} className="size-full object-cover" />;
}
