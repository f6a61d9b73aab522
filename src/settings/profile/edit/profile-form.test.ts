import { expect, test } from 'vitest';
import { mediaDoubt, parseProfileFields, withUpload, type ProfileField } from './profile-fields.ts';
import { mergeProfileContent, readProfileForm, type ProfileFormValues } from './profile-form.ts';

const HASH = 'a'.repeat(64);

test.each([
  ['btc', 'bc1q', { label: '$BTC', type: 'wallet' }],
  ['🎶', 'https://songs.example/a.mp3?raw=1', { type: 'media', accept: 'audio/*' }],
  ['Blob', `https://media.example/${HASH}.bin`, { type: 'media' }],
  ['Site', 'https://ana.example', { type: 'text' }],
])('parseProfileFields reads the field %s with the value %s', (label, value, expected) => {
  const [field] = parseProfileFields(JSON.stringify({ fields: [[label, value]] }));
  expect(field).toMatchObject({ label, value, ...expected });
});

test.each([
  ['https://songs.example/a.webm', 'audio/*', undefined],
  ['https://songs.example/a.webm', 'video/*', undefined],
  ['https://songs.example/a.webm', 'image/*', 'mismatch'],
  ['https://pictures.example/album', 'image/*', 'unknown'],
  [`https://media.example/${HASH}`, 'image/*', undefined],
] as const)('mediaDoubt for %s in a field that accepts %s', (url, accept, doubt) =>
  expect(mediaDoubt(url, accept)).toBe(doubt),
);

test('withUpload finds its field after others have moved, and fills none if it was removed', () => {
  const photo = (label: string): ProfileField => ({ label, value: '', type: 'media', accept: 'image/*' });
  const [song, sea, roof] = [field('Song', 'la la'), photo('Sea'), photo('Roof')];
  const filled = (rows: readonly ProfileField[]) =>
    withUpload(rows, 1, sea, 'a.png').flatMap(({ label, value }) => (value === 'a.png' ? label : []));
  expect(filled([song, sea, roof])).toEqual(['Sea']);
  expect(filled([sea, song, roof])).toEqual(['Sea']);
  expect(filled([song, photo('The sea'), roof])).toEqual(['The sea']);
  expect(filled([sea, song])).toEqual(['Sea']);
  expect(filled([roof, song])).toEqual([]);
});

const merge = (content: Record<string, unknown>, change: Partial<ProfileFormValues>, seen: ProfileField[] = []) =>
  mergeProfileContent(content, {
    values: { ...readProfileForm('{}'), ...change },
    keys: Object.keys(change) as (keyof ProfileFormValues)[],
    seenFields: seen,
  });
const field = (label: string, value: string): ProfileField => ({ label, value, type: 'text' });

test('mergeProfileContent writes only changed values and removes emptied ones', () => {
  const content = { name: 'Ana', display_name: 'Ana M.', website: 'https://old.example', bot: true };
  expect(merge(content, { website: '', nip05: ' @ana.example ', bot: false })).toEqual({
    name: 'Ana',
    display_name: 'Ana M.',
    nip05: 'ana.example',
    bot: false,
  });
});

test('a stored profile field without a value is kept, and hides no other field', () => {
  const stored = [['Email'], ['Song', 'la la']];
  expect(parseProfileFields(JSON.stringify({ fields: stored }))).toEqual([field('Song', 'la la')]);
  expect(merge({ fields: stored }, { fields: [] }, [field('Song', 'la la')])).toEqual({ fields: [['Email']] });
});

test('profile fields that the editor can’t show stay in front of the edited ones', () => {
  const stored = [
    [7, 'a number'],
    ['Site', 'https://ana.example'],
  ];
  expect(parseProfileFields(JSON.stringify({ fields: stored }))).toEqual([]);
  const added = [field('Song', 'la la'), field('', 'no label'), field('No value', ' ')];
  expect(merge({ fields: stored }, { fields: added })).toEqual({ fields: [...stored, ['Song', 'la la']] });
  expect(merge({ fields: [['Song', 'la la']] }, { fields: [] }, [field('Song', 'la la')])).toEqual({});
});
