// What many folds read from the tags of an event.

export type Tags = readonly (readonly string[])[];

/** The value of the first tag of that name. */
export const tagValue = (tags: Tags, name: string): string | undefined => tags.find((tag) => tag[0] === name)?.[1];

/** The values of all tags of that name; blank ones are none. */
export const tagValues = (tags: Tags, name: string): string[] =>
  tags.flatMap(([tag, value]) => (tag === name && value ? [value] : []));

/** A number written in a tag; a blank value is none. */
export function tagNumber(tags: Tags, name: string): number | undefined {
  const text = tagValue(tags, name)?.trim();
  const number = text ? Number(text) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}
