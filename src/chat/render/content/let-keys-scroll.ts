/** Makes content that is too wide focusable, so that it can be scrolled with the arrow keys. */
export function letKeysScroll(box: HTMLElement | null): void {
  // Measuring immediately would force a layout before all messages are rendered.
  requestAnimationFrame(() => {
    if (box && box.scrollWidth > box.clientWidth) box.tabIndex = 0;
  });
}
