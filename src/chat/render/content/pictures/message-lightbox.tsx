import { Lightbox } from '#src/media/lightbox/lightbox.tsx';
import type { ContentImageRef, MessageToken } from '#src/chat/render/text/types.ts';
import type { MediaView } from '../token-view.ts';
import { imagesOf } from './images-of.ts';

interface MessageLightboxProps extends Pick<MediaView, 'holdReason'> {
  readonly tokens: readonly MessageToken[];
  readonly opened: ContentImageRef;
  /** Without a picture it closes. */
  readonly onOpen: (image?: ContentImageRef) => void;
}

/** The pictures of a message over the page, from the one that was opened. */
export function MessageLightbox({ tokens, opened, onOpen, holdReason }: MessageLightboxProps) {
  // The viewer loads the neighbours of a picture, so what waits is not among them.
  const images = imagesOf(tokens).filter(({ url }) => holdReason(url) === undefined);
  // One picture can stand there twice. When the text was read again, only its address tells which it was.
  const index = images.includes(opened) ? images.indexOf(opened) : images.findIndex(({ url }) => url === opened.url);
  if (index < 0) return null;
  const step = (by: number) => () => onOpen(images[(index + by + images.length) % images.length]);
  // So may what the sender names as further places of a picture.
  const media = images.map((image) => ({
    ...image,
    fallbacks: image.fallbacks?.filter((url) => holdReason(url) === undefined),
  }));
  return <Lightbox media={media} currentIndex={index} onClose={() => onOpen()} onNext={step(1)} onPrev={step(-1)} />;
}
