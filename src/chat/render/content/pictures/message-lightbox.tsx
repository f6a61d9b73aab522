import { Lightbox } from '#src/media/lightbox/lightbox.tsx';
import type { ContentImageRef, MessageToken } from '#src/chat/render/text/types.ts';
import type { MediaView } from '../token-view.ts';
import { imagesOf } from './images-of.ts';

interface MessageLightboxProps extends Pick<MediaView, 'holdReason'> {
  readonly tokens: readonly MessageToken[];
  readonly opened: ContentImageRef;
  /** Without an image, closes the lightbox. */
  readonly onOpen: (image?: ContentImageRef) => void;
}

/** Shows the images of a message over the page, starting with the selected one. */
export function MessageLightbox({ tokens, opened, onOpen, holdReason }: MessageLightboxProps) {
  // The lightbox preloads neighbouring images, so held-back ones are excluded.
  const images = imagesOf(tokens).filter(({ url }) => holdReason(url) === undefined);
  // The same image can occur twice. If the message has been parsed again, only the URL identifies the image.
  const index = images.includes(opened) ? images.indexOf(opened) : images.findIndex(({ url }) => url === opened.url);
  if (index < 0) return null;
  const step = (by: number) => () => onOpen(images[(index + by + images.length) % images.length]);
  // Fallback URLs chosen by the sender may be held back, too.
  const media = images.map((image) => ({
    ...image,
    fallbacks: image.fallbacks?.filter((url) => holdReason(url) === undefined),
  }));
  return <Lightbox media={media} currentIndex={index} onClose={() => onOpen()} onNext={step(1)} onPrev={step(-1)} />;
}
