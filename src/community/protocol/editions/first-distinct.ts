/** The first distinct, non-empty strings of an untrusted list. */
export const firstDistinct = (values: readonly unknown[], max = 5): string[] =>
  [...new Set(values.filter((value) => typeof value === 'string' && value !== '') as string[])].slice(0, max);
