'use no memo';

import { createContext, useContext, type ComponentProps, type CSSProperties, type ReactNode } from 'react';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { cn } from '../cn.ts';
import { isAvatarShape } from './avatar-shape.ts';
import { useEmojiMask } from './emoji-mask.ts';
import { useFallbackImageSource } from './use-fallback-image-source.ts';

export interface AvatarProps extends ComponentProps<'span'> {
  /** An emoji whose silhouette takes the place of the circle. */
  readonly shape?: string | undefined;
}

/** A person, a community or a server: `AvatarImage` and, below it, `AvatarFallback`. 40 px unless its classes say more. */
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
  /** The picture's own address, when `src` is that of a copy, or still missing. */
  readonly 'data-copy-of'?: string | undefined;
};

/**
 * Draws the picture. The media folder puts in what makes small copies, keeps animations still, and shows what the page
 * showed when it was left, as long as there is no `src`.
 */
export const DrawImageContext = createContext<(props: ImageElementProps) => ReactNode>(
  ({ alt, ...props }) => props.src && <img alt={alt} decoding="async" {...props} />,
);

/** Whether a person's picture loads by itself: whoever keeps it learns who looks at it. */
export const ShowFacesContext = createContext<(src: string, pubkey: string | undefined) => boolean>(() => true);

/** What the profile's event says about its picture. */
export interface AvatarImeta {
  readonly encryption?: AttachmentEncryption | undefined;
  readonly fallbacks?: readonly string[] | undefined;
  readonly mime?: string | undefined;
}

export interface AvatarImageProps {
  readonly src: string | undefined;
  /** Whose it is; without it the picture loads wherever it lies. */
  readonly pubkey?: string | undefined;
  readonly imeta?: AvatarImeta | undefined;
  /** Empty where the name stands beside it. */
  readonly alt?: string;
}

/** The styles hide the fallback as soon as a picture stands here, so no avatar is drawn twice for it. */
export function AvatarImage({ src: url, pubkey, imeta, alt = '' }: AvatarImageProps) {
  const isShown = useContext(ShowFacesContext);
  const src = url && isShown(url, pubkey) ? url : undefined;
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

/** A picture that the browser still holds shows in the first frame. */
function showIfLoaded(frame: HTMLElement | null): void {
  const image = frame?.querySelector('img');
  if (image?.complete && image.naturalWidth > 0) show(frame);
}

function show(frame: Element | null): void {
  frame?.setAttribute('data-shown', '');
}

/** Readers get the name beside it and not its first letter. */
export function AvatarFallback({ className, ...props }: ComponentProps<'span'>) {
  return <span aria-hidden className={cn('avatar-fallback', className)} {...props} />;
}

Avatar.displayName = 'Avatar';
AvatarImage.displayName = 'AvatarImage';
AvatarFallback.displayName = 'AvatarFallback';
