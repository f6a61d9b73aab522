// A reaction's card is rendered at the end of the document, but the Tab key must reach it right after its pill.

const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled, [type="hidden"]), select:not(:disabled), textarea:not(:disabled), [tabindex]:not([tabindex="-1"]), [contenteditable]:not([contenteditable="false"])';

/** In document order. */
export const focusableIn = (root: ParentNode): HTMLElement[] =>
  [...root.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.tabIndex >= 0 && element.getClientRects().length > 0,
  );

/** The element that follows `element` in the tab order if `skipped` is ignored. */
export const focusAfter = (element: HTMLElement, skipped: Element): HTMLElement | undefined =>
  focusableIn(document).find(
    (other) =>
      !skipped.contains(other) &&
      !element.contains(other) &&
      element.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING,
  );
