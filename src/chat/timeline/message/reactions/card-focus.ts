// The card of a reaction lies at the end of the page; for the Tab key it lies behind its pill.

const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled, [type="hidden"]), select:not(:disabled), textarea:not(:disabled), [tabindex]:not([tabindex="-1"]), [contenteditable]:not([contenteditable="false"])';

/** In the order of the page. */
export const focusableIn = (root: ParentNode): HTMLElement[] =>
  [...root.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.tabIndex >= 0 && element.getClientRects().length > 0,
  );

/** Where Tab leads from `element` when nothing in `skipped` counts. */
export const focusAfter = (element: HTMLElement, skipped: Element): HTMLElement | undefined =>
  focusableIn(document).find(
    (other) =>
      !skipped.contains(other) &&
      !element.contains(other) &&
      element.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING,
  );
