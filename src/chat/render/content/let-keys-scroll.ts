/** What is wider than the page is reached with the arrow keys, which go to what has the focus. */
export function letKeysScroll(box: HTMLElement | null): void {
  // Asked at once, the browser would lay out the messages before all of them are there.
  requestAnimationFrame(() => {
    if (box && box.scrollWidth > box.clientWidth) box.tabIndex = 0;
  });
}
