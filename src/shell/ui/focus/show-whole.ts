/** A ref for content that expands below a row, which may be the last visible one: scrolls it into view. */
export const showWhole = (part: HTMLElement | null): void => part?.scrollIntoView({ block: 'nearest' });
