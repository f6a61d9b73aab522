// The metadata tags of a group, as sent by an admin.
import type { Rumor } from '#src/core/contracts/events.ts';

type Tags = readonly (readonly string[])[];

/** Only the fields to change. */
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

/**
 * The group's tags with the change applied. Unchanged ones are included, because many relays drop those that are
 * missing.
 */
export function groupMetadataTags(patch: GroupMetadataPatch, current?: Pick<Rumor, 'tags'>): string[][] {
  const changed = fieldsOf(patch);
  const replaced = new Set(['d', ...changed.flatMap((field) => FIELDS[field].names)]);
  const kept = (current?.tags ?? []).filter(([name = '']) => !replaced.has(name));
  return [...kept.map((tag) => [...tag]), ...changed.flatMap((field) => wantedTags(patch, field))];
}

/**
 * If two admins change a group at the same time, the second may overwrite the first one's change with the old values.
 * Returns those fields of `patch` whose value `after` is still the one from `before`. Fields that someone has set to a
 * new value are left out.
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

/**
 * A field's value in the tags, for comparison. Flags are true if their main tag exists, and a missing text equals an
 * empty one.
 */
function statedTags(tags: Tags, field: Field): string {
  const [main = ''] = FIELDS[field].names;
  const stated = tags.find(([name]) => name === main);
  return field.startsWith('is') ? String(stated !== undefined) : (stated?.[1] ?? '');
}
