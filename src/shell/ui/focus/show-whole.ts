/** The `ref` of what unfolds below a row that may be the last one in sight. */
export const showWhole = (part: HTMLElement | null): void => part?.scrollIntoView({ block: 'nearest' });
