export const DUPLICATED: unique symbol = Symbol('duplicated tag');

/** The value of the only tag with this name. Duplicate tags contradict each other, so none of them counts. */
export function singleTagValue(
  tags: readonly (readonly string[])[],
  name: string,
): string | undefined | typeof DUPLICATED {
  const values = tags.filter((tag) => tag[0] === name && tag.length >= 2);
  return values.length > 1 ? DUPLICATED : values[0]?.[1];
}
