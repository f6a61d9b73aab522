import { useSyncExternalStore } from 'react';
import { holdPicture, isTooLargeToDraw, peekPicture, type OpenedPicture } from './opened-pictures.ts';

/** Files of the program itself. */
export const isOwnFile = (url: string): boolean => /^\/(?![/\\])/.test(url);

/**
 * Someone else's picture, ready to be drawn: null while it is read, nothing when it can't be shown. Whoever draws it looks at
 * its size.
 */
export const useOpenedPicture = (url: string | undefined): OpenedPicture | null | undefined =>
  useSyncExternalStore(
    (onReady) => (url ? holdPicture(url, onReady) : () => {}),
    () => (url ? peekPicture(url) : undefined),
    () => null,
  );

/** The address for an image element or a style; nothing until it may be drawn, and for what may not. */
export function useDrawableSrc(url: string | undefined): string | undefined {
  const own = url && isOwnFile(url) ? url : undefined;
  const picture = useOpenedPicture(own ? undefined : url);
  return own ?? (picture && !isTooLargeToDraw(picture) ? picture.src : undefined);
}
