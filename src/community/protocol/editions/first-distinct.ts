/** The first texts of a foreign list, without repeats, empty ones and whatever is no text. */
export const firstDistinct = (values: readonly unknown[], max = 5): string[] =>
  [...new Set(values.filter((value) => typeof value === 'string' && value !== '') as string[])].slice(0, max);
