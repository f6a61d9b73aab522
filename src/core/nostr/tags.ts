// Helpers for reading the tags of events.

export type Tags = readonly (readonly string[])[];

/** The value of the first tag with this name. */
export const tagValue = (tags: Tags, name: string): string | undefined => tags.find((tag) => tag[0] === name)?.[1];

/** The non-empty values of all tags with this name. */
export const tagValues = (tags: Tags, name: string): string[] =>
  tags.flatMap(([tag, value]) => (tag === name && value ? [value] : []));

/** A tag's value as a number; undefined when it is blank or not a number. */
export function tagNumber(tags: Tags, name: string): number | undefined {
  const text = tagValue(tags, name)?.trim();
  const number = text ? Number(text) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}
