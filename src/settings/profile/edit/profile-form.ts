// The values in the profile editor, and how changes are merged into the profile.
import type { ProfileParts } from '#src/accounts/lists/profile/change-profile.ts';
import { parseNip05 } from '#src/core/profiles/nip05.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { isAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { readPronouns } from '#src/chat/timeline/fold/read-pronouns.ts';
import { editFields, parseProfileFields, storedFields, type ProfileField } from './profile-fields.ts';

const TEXTS = [
  'name',
  'about',
  'picture',
  'banner',
  'website',
  'nip05',
  'lud16',
  'lud06',
  'shape',
  'pronouns',
] as const;

export type ProfileFormValues = Readonly<Record<(typeof TEXTS)[number], string>> & {
  readonly bot: boolean;
  readonly fields: readonly ProfileField[];
};
export type ProfileKey = keyof ProfileFormValues;

export const MAX_PRONOUNS = 40;

/** The values in a profile's content. Fields that can't be parsed are missing. */
export function readProfileForm(content: string): ProfileFormValues {
  const profile = parseJsonObject(content) ?? {};
  const texts = Object.fromEntries(TEXTS.map((key) => [key, textOf(profile, key)]));
  return {
    ...(texts as Record<(typeof TEXTS)[number], string>),
    bot: profile['bot'] === true,
    fields: parseProfileFields(content),
  };
}

function textOf(profile: Readonly<Record<string, unknown>>, key: (typeof TEXTS)[number]): string {
  const value = profile[key];
  if (typeof value !== 'string') return '';
  if (key === 'pronouns') return readPronouns({ pronouns: value }) ?? '';
  if (key === 'shape') return isAvatarShape(value) ? value : '';
  if (key === 'nip05') return parseNip05(value) ? value : '';
  return value;
}

/** The user may still be typing it. */
export const isNip05Wrong = (nip05: string): boolean => nip05.trim() !== '' && !parseNip05(nip05);

export interface ProfileEdit {
  readonly values: ProfileFormValues;
  /** The fields that the user has changed. Everything else in the profile is kept. */
  readonly keys: readonly ProfileKey[];
  /** The custom fields that the user saw before. */
  readonly seenFields: readonly ProfileField[];
}

export function mergeProfileContent(
  content: ProfileParts['content'],
  { values, keys, seenFields }: ProfileEdit,
): ProfileParts['content'] {
  const written = (key: ProfileKey): unknown => {
    if (key === 'fields') return editFields(storedFields(JSON.stringify(content)), seenFields, values.fields);
    if (key === 'nip05') return values.nip05.trim().replace(/^@/, '');
    return key === 'pronouns' ? values.pronouns.trim() : values[key];
  };
  const isEmpty = (value: unknown) => value === '' || (Array.isArray(value) && value.length === 0);
  const edited = keys.map((key) => [key, written(key)] as const);
  const others = Object.entries(content).filter(([name]) => !(keys as readonly string[]).includes(name));
  return Object.fromEntries([...others, ...edited.filter(([, value]) => !isEmpty(value))]);
}
