import { useSyncExternalStore } from 'react';
import { holdPicture, isTooLargeToDraw, peekPicture, type OpenedPicture } from './opened-pictures.ts';

/** Whether the file belongs to the app itself. */
export const isOwnFile = (url: string): boolean => /^\/(?![/\\])/.test(url);

/**
 * Another user's image, checked for rendering: null while it is loading, undefined when it can't be shown. The caller
 * must check its size.
 */
export const useOpenedPicture = (url: string | undefined): OpenedPicture | null | undefined =>
  useSyncExternalStore(
    (onReady) => (url ? holdPicture(url, onReady) : () => {}),
    () => (url ? peekPicture(url) : undefined),
    () => null,
  );

/** The URL for an image element or a style; undefined until the image may be rendered, and if it never may. */
export function useDrawableSrc(url: string | undefined): string | undefined {
  const own = url && isOwnFile(url) ? url : undefined;
  const picture = useOpenedPicture(own ? undefined : url);
  return own ?? (picture && !isTooLargeToDraw(picture) ? picture.src : undefined);
}
