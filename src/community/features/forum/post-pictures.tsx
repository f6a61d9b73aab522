import { ImageOff } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { BlurhashCanvas, isValidBlurhash } from '#src/media/pictures/blurhash-canvas.tsx';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';
import { useMediaWithFallback } from '#src/media/sources/use-media-with-fallback.ts';
import type { MessageAttachment } from '#src/community/admin/messages/message-attachments.ts';

const SPOILER = messageDescriptor({ id: 'forumFeed.spoiler', defaultMessage: 'Spoiler' });
const MAX_SHOWN = 3;

export interface PostPicturesProps {
  readonly pictures: readonly MessageAttachment[];
}

/** A post's pictures, below its title. The first one is the largest. */
export function PostPictures({ pictures }: PostPicturesProps) {
  const shown = pictures.slice(0, MAX_SHOWN);
  const hidden = pictures.length - shown.length;
  return (
    <span
      className={cn(
        'grid h-44 gap-1 overflow-hidden rounded-lg swipes:h-40',
        shown.length === 1 ? 'w-fit max-w-full' : 'max-w-lg',
        shown.length === 2 && 'grid-cols-2',
        shown.length === MAX_SHOWN && 'grid-cols-[2fr_1fr] grid-rows-2',
      )}
    >
      {shown.map((picture, at) => (
        <span
          key={picture.url}
          className={cn(
            'relative block min-h-0 min-w-0 overflow-hidden bg-wash',
            shown.length === 1 && 'h-44 min-w-32 swipes:h-40',
            at === 0 && shown.length === MAX_SHOWN && 'row-span-2',
          )}
        >
          {picture.spoiler ? <Spoiler picture={picture} /> : <Picture picture={picture} isWhole={shown.length === 1} />}
          {hidden > 0 && at === MAX_SHOWN - 1 && (
            <span className="num absolute inset-0 grid place-items-center bg-black/50 text-lg font-semibold text-white">
              +{hidden}
            </span>
          )}
        </span>
      ))}
    </span>
  );
}

interface PictureProps {
  readonly picture: MessageAttachment;
  /** Whether the whole picture is shown instead of a cropped one. */
  readonly isWhole?: boolean;
}

function Spoiler({ picture }: PictureProps) {
  const { formatMessage } = useAppIntl();
  return (
    <>
      <BlurhashCanvas hash={picture.blurhash} className="absolute inset-0" />
      <span className="absolute inset-0 grid place-items-center bg-black/60 text-sm font-semibold text-white">
        {formatMessage(SPOILER)}
      </span>
    </>
  );
}

function Picture({ isWhole = false, picture }: PictureProps) {
  const { drawing, failed, onError, resolved } = useMediaWithFallback(picture);
  const [isLoaded, setLoaded] = useState(false);
  if (failed) {
    return (
      <span className="grid h-full min-w-32 place-items-center text-muted-foreground">
        <ImageOff aria-hidden className="size-5" />
      </span>
    );
  }
  const hasBlur = isValidBlurhash(picture.blurhash);
  return (
    <>
      {hasBlur && !isLoaded && <BlurhashCanvas hash={picture.blurhash} className="absolute inset-0" />}
      {resolved.status === 'ready' && (
        <PlainImage
          {...drawing}
          src={resolved.src}
          alt=""
          loading="lazy"
          onLoad={() => setLoaded(true)}
          onError={onError}
          className={cn(
            'relative h-full transition-opacity duration-200',
            isWhole ? 'w-auto max-w-full object-contain' : 'w-full object-cover',
            !isLoaded && 'opacity-0',
          )}
        />
      )}
    </>
  );
}
