/** By UTF-16 code units, so the order is the same on every device, whatever its language. */
export const compareTexts = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);
