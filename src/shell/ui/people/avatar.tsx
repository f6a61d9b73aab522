'use no memo';

import { createContext, useContext, type ComponentProps, type CSSProperties, type ReactNode } from 'react';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { cn } from '../cn.ts';
import { isAvatarShape } from './avatar-shape.ts';
import { useEmojiMask } from './emoji-mask.ts';
import { useFallbackImageSource } from './use-fallback-image-source.ts';

export interface AvatarProps extends ComponentProps<'span'> {
  /** An emoji whose silhouette replaces the circle. */
  readonly shape?: string | undefined;
}

/**
 * The avatar of a person, community or server. Contains an `AvatarImage` followed by an `AvatarFallback`. Its default
 * size is 40 px.
 */
export function Avatar({ shape, className, style, ...props }: AvatarProps) {
  const shaped = isAvatarShape(shape);
  const mask = useEmojiMask(shape);
  return (
    <span
      className={cn('avatar', !shaped && 'rounded-full', className)}
      style={mask ? { ...style, ...maskStyle(mask) } : style}
      {...props}
    />
  );
}

function maskStyle(url: string): CSSProperties {
  const image = `url("${url}")`;
  return {
    maskImage: image,
    maskSize: 'contain',
    maskRepeat: 'no-repeat',
    maskPosition: 'center',
    WebkitMaskImage: image,
    WebkitMaskSize: 'contain',
    WebkitMaskRepeat: 'no-repeat',
    WebkitMaskPosition: 'center',
  };
}

type ImageElementProps = ComponentProps<'img'> & {
  /** The original URL, if `src` is that of a copy or still undefined. */
  readonly 'data-copy-of'?: string | undefined;
};

/**
 * Renders an avatar's image. The media feature provides a version that creates thumbnails, stops animations, and shows
 * a snapshot from the last visit while there is no `src`.
 */
export const DrawImageContext = createContext<(props: ImageElementProps) => ReactNode>(
  ({ alt, ...props }) => props.src && <img alt={alt} decoding="async" {...props} />,
);

/** Whether a person's avatar may load automatically, because its server learns who views it. */
export const ShowAvatarsContext = createContext<(src: string, pubkey: string | undefined) => boolean>(() => true);

/** Metadata of the image from the profile's event. */
export interface AvatarImeta {
  readonly encryption?: AttachmentEncryption | undefined;
  readonly fallbacks?: readonly string[] | undefined;
  readonly mime?: string | undefined;
}

/** What may load automatically of a person's image. Its copies can be on other servers. */
export function useShownImage<Imeta extends AvatarImeta>(
  url: string | undefined,
  pubkey: string | undefined,
  imeta: Imeta | undefined,
) {
  const isShown = useContext(ShowAvatarsContext);
  const fallbacks = imeta?.fallbacks?.filter((copy) => isShown(copy, pubkey));
  return { src: url && isShown(url, pubkey) ? url : undefined, imeta: imeta && { ...imeta, fallbacks } };
}

export interface AvatarImageProps {
  readonly src: string | undefined;
  /** The person whose avatar this is. Without it, the image loads from any host. */
  readonly pubkey?: string | undefined;
  readonly imeta?: AvatarImeta | undefined;
  /** Empty if the name is shown beside the avatar. */
  readonly alt?: string;
}

/** The style sheet hides the fallback as soon as the image is shown, which needs no further render. */
export function AvatarImage({ src: url, pubkey, alt = '', ...props }: AvatarImageProps) {
  const { src, imeta } = useShownImage(url, pubkey, props.imeta);
  const drawImage = useContext(DrawImageContext);
  const picture = useFallbackImageSource(src, imeta);
  if (!src || picture.failed || (!picture.src && !picture.pending)) return null;
  return (
    <span key={src} ref={showIfLoaded} className="avatar-image">
      {drawImage({
        src: picture.src,
        'data-copy-of': src,
        alt,
        draggable: false,
        className: 'size-full object-cover',
        onLoad: (event) => show(event.currentTarget.closest('.avatar-image')),
        onError: () => picture.onError(),
      })}
    </span>
  );
}

/** Shows an image in the first frame if the browser still has it in memory. */
function showIfLoaded(frame: HTMLElement | null): void {
  const image = frame?.querySelector('img');
  if (image?.complete && image.naturalWidth > 0) show(frame);
}

function show(frame: Element | null): void {
  frame?.setAttribute('data-shown', '');
}

/** Hidden from screen readers, which read the name instead. */
export function AvatarFallback({ className, ...props }: ComponentProps<'span'>) {
  return <span aria-hidden className={cn('avatar-fallback', className)} {...props} />;
}

Avatar.displayName = 'Avatar';
AvatarImage.displayName = 'AvatarImage';
AvatarFallback.displayName = 'AvatarFallback';
