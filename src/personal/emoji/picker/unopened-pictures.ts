// The emoji widget loads images itself, but images from other users have to be checked first. So the widget gets an
// empty image whose fragment contains the real URL, and the checked image replaces it.
import { holdPicture, isTooLargeToDraw, peekPicture } from '#src/core/media/opened-pictures.ts';

const EMPTY = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==#';

export const unopenedPicture = (url: string): string => EMPTY + encodeURIComponent(url);

/** Works as long as the widget exists. */
export function openPicturesOf(widget: Node & ParentNode): void {
  const open = () => widget.querySelectorAll<HTMLImageElement>(`img[src^="${EMPTY}"]`).forEach(openInPlace);
  new MutationObserver(open).observe(widget, { childList: true, subtree: true, attributeFilter: ['src'] });
  open();
}

function openInPlace(image: HTMLImageElement): void {
  const unopened = image.src;
  const url = decodeURIComponent(unopened.slice(EMPTY.length));
  // Prevents opening it twice while the image loads.
  image.removeAttribute('src');
  const show = () => {
    const picture = peekPicture(url);
    if (picture === null) return;
    release();
    if (picture && !isTooLargeToDraw(picture) && !image.hasAttribute('src')) image.src = picture.src;
  };
  const release = holdPicture(url, show);
  show();
}
