/** A size or a count as tags hold it: digits and nothing else. */
export function parseDecimalInteger(text: string | undefined): number | undefined {
  const number = /^\d+$/.test(text ?? '') ? Number(text) : Number.NaN;
  return Number.isSafeInteger(number) ? number : undefined;
}
