// The emoji widget draws pictures by itself, and those of others have to be read before. So it gets an empty picture that
// names the address, and what was read takes its place.
import { holdPicture, isTooLargeToDraw, peekPicture } from '#src/core/media/opened-pictures.ts';

const EMPTY = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==#';

export const unopenedPicture = (url: string): string => EMPTY + encodeURIComponent(url);

/** Ends with the widget. */
export function openPicturesOf(widget: Node & ParentNode): void {
  const open = () => widget.querySelectorAll<HTMLImageElement>(`img[src^="${EMPTY}"]`).forEach(openInPlace);
  new MutationObserver(open).observe(widget, { childList: true, subtree: true, attributeFilter: ['src'] });
  open();
}

function openInPlace(image: HTMLImageElement): void {
  const unopened = image.src;
  const url = decodeURIComponent(unopened.slice(EMPTY.length));
  // Until it is there, nobody should open it again.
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
