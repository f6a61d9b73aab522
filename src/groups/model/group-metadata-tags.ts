// What a group is called and who can read it, as an admin asks for it.
import type { Rumor } from '#src/core/contracts/events.ts';

type Tags = readonly (readonly string[])[];

/** What an admin changes; all else stays. */
export interface GroupMetadataPatch {
  readonly name?: string | undefined;
  readonly about?: string | undefined;
  readonly picture?: string | undefined;
  readonly banner?: string | undefined;
  readonly isPrivate?: boolean | undefined;
  readonly isClosed?: boolean | undefined;
  readonly isRestricted?: boolean | undefined;
  readonly isHidden?: boolean | undefined;
}

type Field = keyof GroupMetadataPatch;

const text = (name: string) => ({ names: [name], tagsOf: (value: string) => [[name, value]] });
const flag = (names: readonly string[], on: string[][], off: string[][]) => ({
  names,
  tagsOf: (value: boolean) => (value ? on : off),
});

/** The tags of each field, in the order in which they are written. */
const FIELDS = {
  name: text('name'),
  about: text('about'),
  picture: text('picture'),
  banner: text('banner'),
  isPrivate: flag(
    ['private', 'public', 'visibility'],
    [['private'], ['visibility', 'private']],
    [['public'], ['visibility', 'open']],
  ),
  isClosed: flag(['closed', 'open'], [['closed']], [['open']]),
  isRestricted: flag(['restricted'], [['restricted']], []),
  isHidden: flag(['hidden'], [['hidden']], []),
};

/** The group's tags with the change made. Many relays forget what is not said again. */
export function groupMetadataTags(patch: GroupMetadataPatch, current?: Pick<Rumor, 'tags'>): string[][] {
  const changed = fieldsOf(patch);
  const replaced = new Set(['d', ...changed.flatMap((field) => FIELDS[field].names)]);
  const kept = (current?.tags ?? []).filter(([name = '']) => !replaced.has(name));
  return [...kept.map((tag) => [...tag]), ...changed.flatMap((field) => wantedTags(patch, field))];
}

/**
 * Of two admins who change a group at once, the second may write over the first with what stood there before. These are
 * the fields of `patch` which stand `after` it as they did `before`. What somebody has set anew since is theirs.
 */
export function lostChanges(patch: GroupMetadataPatch, before: Tags, after: Tags): GroupMetadataPatch {
  const lost = fieldsOf(patch).filter((field) => {
    const [old, now] = [before, after].map((tags) => statedTags(tags, field));
    return now === old && now !== statedTags(wantedTags(patch, field), field);
  });
  return Object.fromEntries(lost.map((field) => [field, patch[field]]));
}

const fieldsOf = (patch: GroupMetadataPatch): Field[] =>
  (Object.keys(FIELDS) as Field[]).filter((field) => patch[field] !== undefined);

const wantedTags = (patch: GroupMetadataPatch, field: Field): string[][] =>
  (FIELDS[field].tagsOf as (value: unknown) => string[][])(patch[field]);

/** What tags say of a field, to compare. What is public and open needs no tag, and nothing is the same as no text. */
function statedTags(tags: Tags, field: Field): string {
  const [main = ''] = FIELDS[field].names;
  const stated = tags.find(([name]) => name === main);
  return field.startsWith('is') ? String(stated !== undefined) : (stated?.[1] ?? '');
}
