import { Check, Copy, Globe } from 'lucide-react';
import { useEffect, useState, type CSSProperties, type MouseEvent, type ReactNode, type Ref } from 'react';
import { policyMediaUrl } from '#src/core/media/media-policy.ts';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { formatDateTime } from '#src/core/time-format.ts';
import { displayHost, sanitizeMediaUrl, sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsSiteHeld } from '#src/media/hold/use-media-hold.ts';
import { Lightbox } from '#src/media/lightbox/lightbox.tsx';
import { getEmbedSize, rememberEmbedSize } from '#src/media/pictures/picture-sizes.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { QUOTE_SKIP } from '#src/chat/timeline/dom-attributes.ts';
import { PlainLink } from '../content/links/plain-link.tsx';
import { HeldMediaPlaceholder, LoadPreviewsButton } from '../content/pictures/held-media-placeholder.tsx';
import type { MediaView } from '../content/token-view.ts';
import { cardPlace, isPlainLinkExpected, rememberCardHeight, rememberPlainLink } from '../quotes/card-place.ts';
import { useCopyWithToast } from '../quotes/use-copy-with-toast.ts';
import { CardPicture } from './card-picture.tsx';
import { FaviconIcon } from './favicon-icon.tsx';
import type { RichEmbed, RichEmbedImage } from './rich-embed.ts';
import { isSiteAsked, useRichEmbed } from './use-rich-embed.ts';

const VIEW_IMAGE = { id: 'linkEmbed.viewImage', defaultMessage: 'View image' };
const COPY_TEXTS = messageDescriptorMap({
  copied: { id: 'linkEmbed.copiedLink', defaultMessage: 'Copied link' },
  failed: { id: 'linkEmbed.copyLinkFailed', defaultMessage: "Couldn't copy link" },
});

const MAX_TILES = 4;
const MAX_WIDTH_PX = 400;
const MAX_HEIGHT_PX = 320;
/** Images up to this size are shown beside the text. */
const SMALL_PX = 200;

interface RichLinkCardProps {
  readonly url: string;
  readonly media: MediaView;
}

/** A link preview, or only the link if nothing is known about the page. */
export function RichLinkCard({ url, media }: RichLinkCardProps) {
  const isHeld = useIsSiteHeld(isSiteAsked(url) ? url : undefined, media.messageId);
  const { data: embed, isLoading } = useRichEmbed(isHeld ? '' : url);
  useEffect(() => {
    if (embed === null) rememberPlainLink(url);
  }, [url, embed]);
  if (isHeld) {
    return (
      <div ref={rememberCardHeight(url)} className="grid justify-items-start">
        <PlainLink url={url} />
        <LoadPreviewsButton onLoad={media.reveal} />
      </div>
    );
  }
  if (isLoading && !isPlainLinkExpected(url)) {
    const { className, style } = cardPlace(url);
    return (
      <div className={cn('my-1 grid max-w-md content-start gap-2.5', className)} style={style}>
        <span className="truncate">
          <PlainLink url={url} />
        </span>
        <Skeleton className="h-3 w-full" />
        <Skeleton className="h-3 w-3/5" />
      </div>
    );
  }
  const href = sanitizeUrl(url);
  return embed && href ? (
    <EmbedCard ref={rememberCardHeight(url)} href={href} embed={embed} media={media} />
  ) : (
    <PlainLink url={url} />
  );
}

interface EmbedCardProps {
  readonly ref: Ref<HTMLDivElement>;
  readonly href: string;
  readonly embed: RichEmbed;
  readonly media: MediaView;
}

function EmbedCard({ ref, href, embed, media }: EmbedCardProps) {
  const { provider, author, title, description, fields = [], footer } = embed;
  const host = displayHost(href);
  const siteName = provider ?? (footer ? undefined : host);
  const pictures = usePictures(embed.images, media);
  const only = pictures.shown.length === 1 ? pictures.shown[0] : undefined;
  const [natural, setNatural] = useState(() => getEmbedSize(only?.src ?? ''));
  const size = only && sizeOf(only, natural);
  const isSmall = size !== undefined && size.width <= SMALL_PX && size.height <= SMALL_PX;
  const drawing = { ...pictures, size, onMeasure: setNatural };
  const icon = useAllowedUrl(author?.icon, media);
  return (
    // eslint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- it only keeps clicks to itself
    <div
      ref={ref}
      {...{ [QUOTE_SKIP]: '' }}
      className="relative my-1 flex w-full max-w-md gap-3 rounded-lg border border-line bg-card px-3 py-2.5 text-ui whitespace-normal hover:bg-wash"
      onClick={keepInside}
    >
      <a
        href={href}
        target="_blank"
        rel="noopener noreferrer"
        aria-label={[...new Set([embed.host ?? [], title ?? author?.name ?? siteName ?? host].flat())].join(' · ')}
        className="absolute inset-0 rounded-lg -outline-offset-2"
      />
      <div className="grid min-w-0 flex-1 gap-1 wrap-anywhere">
        {siteName && (
          <div className="flex items-center gap-1.5 pe-8 text-xs text-muted-foreground">
            {!footer && <FaviconIcon url={href} fallback={<Globe aria-hidden className="size-4 flex-none" />} />}
            <SiteName host={embed.host} name={siteName} />
          </div>
        )}
        {author && (
          <div className="flex items-center gap-1.5 pe-8 text-sm font-medium">
            {icon && <HidingImage src={icon} className="size-6 flex-none rounded-full object-cover" />}
            <span className="truncate">{author.name}</span>
          </div>
        )}
        {title && <div className="line-clamp-2 font-semibold">{title}</div>}
        {description && <div className="line-clamp-6 text-sm whitespace-pre-line">{description}</div>}
        {fields.length > 0 && (
          <dl className="mt-0.5 grid grid-cols-3 gap-x-3 gap-y-1 text-sm">
            {fields.map(({ name, value }) => (
              <div key={name} className="min-w-0">
                <dt className="text-xs text-muted-foreground">{name}</dt>
                <dd className="num truncate font-medium">{value}</dd>
              </div>
            ))}
          </dl>
        )}
        {!isSmall && <CardImages {...drawing} />}
        {pictures.heldBy && (
          <div className="relative w-fit max-w-full">
            <HeldMediaPlaceholder
              kind="image"
              count={embed.images.length}
              host={pictures.heldBy}
              blocked={false}
              onLoad={media.reveal}
            />
          </div>
        )}
        {footer && (
          <div className="mt-0.5 flex items-center gap-1.5 text-xs text-muted-foreground">
            <FaviconIcon url={href} />
            {[footer.text, footer.timestamp && formatDateTime(footer.timestamp)].filter(Boolean).join(' • ')}
          </div>
        )}
      </div>
      {isSmall && <CardImages {...drawing} isSmall />}
      <CopyLinkButton url={href} />
    </div>
  );
}

interface SiteNameProps {
  /** Comes first and is never cut off, so that no name can replace it. */
  readonly host: string | undefined;
  readonly name: string;
}

export const SiteName = ({ host, name }: SiteNameProps) => (
  <span className="flex min-w-0 flex-1">
    {host && <span className="min-w-0 wrap-anywhere">{host}</span>}
    {name !== host && <span className="min-w-0 flex-1 truncate">{host ? `\u00A0· ${name}` : name}</span>}
  </span>
);

const keepInside = (event: MouseEvent): void => event.stopPropagation();

type CardImage = RichEmbedImage & { readonly src: string };

interface Pictures {
  readonly shown: readonly CardImage[];
  /** The host of an image that is held until the user lets it load. */
  readonly heldBy: string | undefined;
}

/** The page's author also chose where its images are hosted, so they are held like other media. */
function usePictures(images: readonly RichEmbedImage[], { holdReason }: MediaView): Pictures {
  const policy = useMediaPolicy();
  const loadable = images.flatMap((image) => {
    const src = policyMediaUrl(sanitizeMediaUrl(image.thumb), policy);
    const full = sanitizeMediaUrl(image.full);
    return src ? [{ ...image, src, full: full && holdReason(full) === undefined ? full : undefined }] : [];
  });
  const heldBy = loadable.map(({ thumb }) => holdReason(thumb)).find((host) => host !== undefined);
  return { shown: heldBy === undefined ? loadable : [], heldBy };
}

function useAllowedUrl(url: string | undefined, { holdReason }: MediaView): string | undefined {
  const policy = useMediaPolicy();
  const address = sanitizeMediaUrl(url);
  return address && holdReason(address) === undefined ? policyMediaUrl(address, policy) : undefined;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

/** The size given by the page, or else that of the loaded image. */
function sizeOf(image: RichEmbedImage, natural = ''): Size | undefined {
  const [width = 0, height = 0] =
    image.width && image.height ? [image.width, image.height] : natural.split('x').map(Number);
  return width > 0 && height > 0 ? { width, height } : undefined;
}

interface CardImagesProps extends Pick<Pictures, 'shown'> {
  /** The size of a single image. */
  readonly size: Size | undefined;
  readonly onMeasure: (natural: string | undefined) => void;
  readonly isSmall?: boolean;
}

function CardImages({ shown, size, onMeasure, isSmall = false }: CardImagesProps) {
  const [openIndex, setOpenIndex] = useState<number>();
  const [image] = shown;
  if (!image) return null;
  // A small image leaves room in the corner for the button that copies the link.
  const tiles = shown.slice(0, MAX_TILES).map((each, index) => (
    <ImageButton
      key={index}
      src={each.src}
      className={
        isSmall
          ? 'me-6 size-20 flex-none rounded-md touch:me-9'
          : shown.length > 1
            ? 'aspect-square w-full'
            : 'mt-1 w-full rounded-md'
      }
      box={!isSmall && shown.length === 1 ? linkImageBox(size?.width, size?.height) : undefined}
      onMeasure={onMeasure}
      onOpen={() => setOpenIndex(index)}
    >
      {index === MAX_TILES - 1 && shown.length > MAX_TILES && (
        <span className="num absolute inset-0 grid place-items-center bg-black/60 text-xl font-semibold text-white">
          +{shown.length - MAX_TILES}
        </span>
      )}
    </ImageButton>
  ));
  return (
    <>
      {shown.length > 1 ? (
        <div className="mt-1 grid max-w-100 grid-cols-2 gap-1 overflow-hidden rounded-md">{tiles}</div>
      ) : (
        tiles
      )}
      {openIndex !== undefined && (
        <Lightbox
          media={shown.map(({ full, thumb, width, height }) => ({
            url: full ?? thumb,
            dim: width && height ? `${width}x${height}` : undefined,
          }))}
          currentIndex={openIndex}
          onClose={() => setOpenIndex(undefined)}
          onNext={() => setOpenIndex(openIndex + 1)}
          onPrev={() => setOpenIndex(openIndex - 1)}
        />
      )}
    </>
  );
}

interface ImageButtonProps extends Pick<CardImagesProps, 'onMeasure'> {
  readonly src: string;
  readonly className: string;
  /** The image's aspect ratio, if it isn't square. */
  readonly box: CSSProperties | undefined;
  readonly onOpen: () => void;
  readonly children: ReactNode;
}

function ImageButton({ src, className, box, onMeasure, onOpen, children }: ImageButtonProps) {
  const { formatMessage } = useAppIntl();
  const [hasFailed, setHasFailed] = useState(false);
  if (hasFailed) return null;
  return (
    <button
      type="button"
      aria-label={formatMessage(VIEW_IMAGE)}
      className={cn('relative block overflow-hidden bg-wash -outline-offset-2', className)}
      style={box}
      onClick={onOpen}
    >
      <CardPicture
        src={src}
        alt=""
        loading="lazy"
        className="size-full object-cover"
        onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => {
          rememberEmbedSize(src, naturalWidth, naturalHeight);
          onMeasure(getEmbedSize(src));
        }}
        onError={() => setHasFailed(true)}
      />
      {children}
    </button>
  );
}

/** Reserves the place of a single image before it loads. */
function linkImageBox(width = 1200, height = 630) {
  const scale = Math.min(1, MAX_WIDTH_PX / width, MAX_HEIGHT_PX / height);
  return { aspectRatio: `${width} / ${height}`, maxWidth: Math.round(width * scale) };
}

function HidingImage({ src, className }: { readonly src: string; readonly className: string }) {
  const [hasFailed, setHasFailed] = useState(false);
  if (hasFailed) return null;
  return <CardPicture src={src} alt="" loading="lazy" className={className} onError={() => setHasFailed(true)} />;
}

function CopyLinkButton({ url }: { readonly url: string }) {
  const { formatMessage } = useAppIntl();
  const { isCopied, copy } = useCopyWithToast(url, COPY_TEXTS);
  const Icon = isCopied ? Check : Copy;
  return (
    <IconButton label={formatMessage(COMMON_MESSAGES.copyLink)} className="absolute! top-1 right-1" onClick={copy}>
      <Icon className="size-4" />
    </IconButton>
  );
}
